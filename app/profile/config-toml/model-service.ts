import { supportsRouter } from "../catalogs/provider-catalog.ts";
import { type ModelRoutingMode, modelRoutingModeAllowed } from "../catalogs/routing-modes.ts";
import { type DesktopCredential, normalizeDesktopCredential } from "../credential/desktop-credential.ts";
import { isKeyVariable } from "../credential/key-variable.ts";
import { ROUTER_TABLE } from "./router-toml.ts";
import { readTomlTable, withTomlTable } from "./toml-scanner.ts";
import { type TomlTable, tomlTableOf, tomlTextOf } from "./toml-text.ts";

type Service = Pick<DesktopCredential, "provider" | "model" | "baseUrl">;

/**
 * The model service that `config.toml` names. Without a credential it is what the settings begin with: an imported profile lacks
 * nothing but its key.
 */
export function serviceOf(llm: TomlTable): Service {
  return {
    provider: tomlTextOf(llm.provider).trim().toLowerCase(),
    model: tomlTextOf(llm.model),
    baseUrl: tomlTextOf(llm.base_url),
  };
}

/**
 * That service as a credential without a key, with the file's own routing. `before` is the service that the file named earlier:
 * where only the provider was changed by hand, the rest still speaks of it.
 */
export function credentialOfConfig(config: TomlTable, before: Service | null = null): DesktopCredential {
  const llm = tomlTableOf(config.llm);
  const { provider, model, baseUrl } = serviceOf(llm);
  const variable = tomlTextOf(llm.api_key_env).trim();
  const service = {
    provider,
    model: model === before?.model ? "" : model,
    baseUrl: baseUrl === before?.baseUrl ? "" : baseUrl,
    apiKeyEnv: isKeyVariable(variable) ? variable : "",
  };
  // Without a service, the router is off because nobody has chosen anything yet.
  if (!provider) return normalizeDesktopCredential(service);
  const router = tomlTableOf(config[ROUTER_TABLE]);
  const isEnsemble = tomlTableOf(config.llm_ensemble).enabled === true;
  const isRouted = router.enabled !== false && supportsRouter(provider);
  return normalizeDesktopCredential({
    ...service,
    modelRoutingMode: routingMode(provider, isEnsemble, isRouted),
    routerDefaultTier: router.default_tier,
    routerTiers: plainForm(router.tiers),
    routerPresetBinding: router.preset_binding,
  });
}

function routingMode(provider: string, isEnsemble: boolean, isRouted: boolean): ModelRoutingMode {
  if (isEnsemble && modelRoutingModeAllowed("llm_ensemble", provider)) return "llm_ensemble";
  return isRouted ? "tervane_router" : "direct";
}

/** The same for a text, of which other parts may be faulty. */
export function credentialOfConfigText(text: string): DesktopCredential {
  const names = ["llm", ROUTER_TABLE, "llm_ensemble"];
  return credentialOfConfig(Object.fromEntries(names.map((name) => [name, readTomlTable(text, name) ?? {}])));
}

/** Whether a key is all that the file lacks: it names a service, and no variable that couldn't bring the key. */
export function lacksOnlyKey(text: string): boolean {
  const llm = readTomlTable(text, "llm") ?? {};
  const variable = tomlTextOf(llm.api_key_env).trim();
  return serviceOf(llm).provider !== "" && (variable === "" || isKeyVariable(variable));
}

/**
 * The file without its own `api_key`, and without an `api_key_env` that can't bring a key. Even when they are empty, they keep
 * the gateway from using the key that it is given. A file that names no service keeps them for that reason.
 */
export function withoutOwnKey(text: string): string {
  const llm = readTomlTable(text, "llm") ?? {};
  const bringsKey = isKeyVariable(tomlTextOf(llm.api_key_env).trim());
  const dropped = bringsKey ? ["api_key"] : ["api_key", "api_key_env"];
  if (!serviceOf(llm).provider || !dropped.some((name) => Object.hasOwn(llm, name))) return text;
  const kept = Object.entries(llm).filter(([name]) => !dropped.includes(name));
  return withTomlTable(text, "llm", Object.fromEntries(kept));
}

/** TOML's exact integers as numbers: a credential is kept as JSON. */
function plainForm(value: unknown): unknown {
  if (value === undefined) return undefined;
  const text = JSON.stringify(value, (_key, member) =>
    typeof member === "bigint" ? Number(member) : member,
  );
  return JSON.parse(text);
}
