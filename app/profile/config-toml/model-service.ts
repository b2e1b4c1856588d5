import type { DesktopCredential } from "../credential/desktop-credential.ts";
import { type TomlTable, tomlTextOf } from "./toml-text.ts";

/**
 * The model service that `config.toml` names. Without a credential it is what the settings begin with: an imported profile lacks
 * nothing but its key.
 */
export function serviceOf(llm: TomlTable): Pick<DesktopCredential, "provider" | "model" | "baseUrl"> {
  return {
    provider: tomlTextOf(llm.provider).trim().toLowerCase(),
    model: tomlTextOf(llm.model),
    baseUrl: tomlTextOf(llm.base_url),
  };
}
