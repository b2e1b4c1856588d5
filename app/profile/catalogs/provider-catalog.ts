/** The model services that setup and the settings offer, with what each needs. The order is the order of the lists. */
import { ROUTER_PROFILES } from "../../generated/router-profiles.ts";

export interface ProviderCatalogEntry {
  readonly id: string;
  readonly label: string;
  /** The model for direct use. */
  readonly model: string;
  readonly baseUrl: string;
  /** The variable under which the gateway receives the key. */
  readonly apiKeyEnv: string;
  readonly requiresApiKey: boolean;
  /** Present where the gateway has a model ensemble for the provider. */
  readonly ensembleSelectionMode?: string;
  readonly deployment: "cloud" | "local";
  readonly note: string;
  readonly routerSupported: boolean;
}

export type ProviderDefaults = Pick<
  ProviderCatalogEntry,
  "model" | "baseUrl" | "apiKeyEnv" | "requiresApiKey" | "routerSupported"
>;

/** Where the maker's own services live, unless a build or a developer names another place for the account. */
export const DEFAULT_CINDERVAULT_ORIGIN = "https://cindervault.invalid";

/** Whether the gateway's router has a ladder for exactly this id; some such ids have no row in the catalog. */
export function supportsRouter(provider: string): boolean {
  return Object.hasOwn(ROUTER_PROFILES, provider);
}

type CloudRow = Omit<ProviderCatalogEntry, "requiresApiKey" | "deployment" | "routerSupported">;

function cloud(row: CloudRow): ProviderCatalogEntry {
  return { ...row, requiresApiKey: true, deployment: "cloud", routerSupported: supportsRouter(row.id) };
}

function balancedModel(provider: string): string {
  return ROUTER_PROFILES[provider]?.c1?.model ?? "";
}

const OPENROUTER = cloud({
  id: "openrouter",
  label: "OpenRouter",
  model: balancedModel("openrouter"),
  apiKeyEnv: "OPENROUTER_API_KEY",
  baseUrl: "https://openrouter.ai/api/v1",
  note: "One account for mixed-model routing.",
  ensembleSelectionMode: "static_openrouter_b5",
});

const OPENAI_URL = "https://api.openai.com/v1";
const MINIMAX_MAINLAND = "https://api.minimaxi.com";
const MIMO = "https://api.xiaomimimo.com";
const KIMI_CODING = "https://api.kimi.com/coding";
const VOLCENGINE = "https://ark.cn-beijing.volces.com/api";
const CODING_PLAN_KEY = "Requires a dedicated Coding Plan API key (sk-sp-...).";

export const PROVIDER_CATALOG: readonly ProviderCatalogEntry[] = [
  cloud({
    id: "cindervault",
    label: "Cindervault",
    model: balancedModel("cindervault"),
    apiKeyEnv: "CINDERVAULT_API_KEY",
    baseUrl: `${DEFAULT_CINDERVAULT_ORIGIN}/v1`,
    note: "DeepSeek, GLM, MiniMax and Kimi model families on one key.",
    ensembleSelectionMode: "static_cindervault_b5",
  }),
  OPENROUTER,
  cloud({
    id: "openai",
    label: "OpenAI",
    model: "gpt-5.4-mini",
    apiKeyEnv: "OPENAI_API_KEY",
    baseUrl: OPENAI_URL,
    note: "OpenAI-only tier profile.",
  }),
  cloud({
    id: "openai_responses",
    label: "OpenAI (Responses API)",
    model: "gpt-5.5",
    apiKeyEnv: "OPENAI_API_KEY",
    baseUrl: OPENAI_URL,
    note: "OpenAI Responses-API shape (chat + responses).",
  }),
  cloud({
    id: "anthropic",
    label: "Anthropic",
    model: "claude-sonnet-4-5",
    apiKeyEnv: "ANTHROPIC_API_KEY",
    baseUrl: "https://api.anthropic.com",
    note: "Direct Claude access without TervaneRouter tiers.",
  }),
  cloud({
    id: "dashscope",
    label: "Aliyun DashScope",
    model: "qwen3.7-plus",
    apiKeyEnv: "DASHSCOPE_API_KEY",
    baseUrl: "https://dashscope.aliyuncs.com/compatible-mode/v1",
    note: "Qwen tier profile for Mainland-friendly access.",
  }),
  cloud({
    id: "bailian_coding_cn",
    label: "Bailian Coding (Mainland China)",
    model: "qwen3.7-plus",
    apiKeyEnv: "BAILIAN_API_KEY",
    baseUrl: "https://coding.dashscope.aliyuncs.com/v1",
    note: `Mainland China Coding Plan. ${CODING_PLAN_KEY}`,
  }),
  cloud({
    id: "bailian_coding",
    label: "Bailian Coding (International)",
    model: "qwen3.7-plus",
    apiKeyEnv: "BAILIAN_API_KEY",
    baseUrl: "https://coding-intl.dashscope.aliyuncs.com/v1",
    note: `International Coding Plan. ${CODING_PLAN_KEY}`,
  }),
  cloud({
    id: "deepseek",
    label: "DeepSeek",
    model: "deepseek-v4-flash",
    apiKeyEnv: "DEEPSEEK_API_KEY",
    baseUrl: "https://api.deepseek.com",
    note: "DeepSeek-only fast and pro routing.",
  }),
  cloud({
    id: "gemini",
    label: "Google Gemini",
    model: "gemini-3.5-flash",
    apiKeyEnv: "GEMINI_API_KEY",
    baseUrl: "https://generativelanguage.googleapis.com/v1beta/openai",
    note: "Gemini OpenAI-compatible tier profile.",
  }),
  cloud({
    id: "moonshot",
    label: "Moonshot AI",
    model: "kimi-k2.6",
    apiKeyEnv: "MOONSHOT_API_KEY",
    baseUrl: "https://api.moonshot.cn/v1",
    note: "Kimi text and image-capable routes.",
  }),
  {
    id: "ollama",
    label: "Ollama (local)",
    model: "",
    baseUrl: "http://127.0.0.1:11434",
    apiKeyEnv: "",
    requiresApiKey: false,
    deployment: "local",
    note: "Local direct model path.",
    routerSupported: false,
  },
  cloud({
    id: "qianfan",
    label: "Baidu Qianfan",
    model: "ernie-4.5-turbo-128k",
    apiKeyEnv: "QIANFAN_API_KEY",
    baseUrl: "https://qianfan.baidubce.com/v2",
    note: "Qianfan text and image-capable routes.",
  }),
  cloud({
    id: "kimi_coding_openai",
    label: "Kimi Coding OpenAI-compatible",
    model: "kimi-for-coding",
    apiKeyEnv: "KIMI_CODING_API_KEY",
    baseUrl: `${KIMI_CODING}/v1`,
    note: "Kimi coding-plan endpoint.",
  }),
  cloud({
    id: "kimi_coding_anthropic",
    label: "Kimi Coding Anthropic-compatible",
    model: "kimi-for-coding",
    apiKeyEnv: "KIMI_CODING_API_KEY",
    baseUrl: KIMI_CODING,
    note: "Kimi coding-plan Anthropic-shaped endpoint.",
  }),
  cloud({
    id: "minimax",
    label: "MiniMax",
    model: "MiniMax-M2.7",
    apiKeyEnv: "MINIMAX_API_KEY",
    baseUrl: `${MINIMAX_MAINLAND}/anthropic`,
    note: "MiniMax Anthropic-compatible endpoint.",
  }),
  cloud({
    id: "minimax_cn",
    label: "MiniMax Mainland",
    model: "MiniMax-M2.7",
    apiKeyEnv: "MINIMAX_CN_API_KEY",
    baseUrl: `${MINIMAX_MAINLAND}/anthropic`,
    note: "MiniMax mainland Anthropic-compatible endpoint.",
  }),
  cloud({
    id: "minimax_global",
    label: "MiniMax Global",
    model: "MiniMax-M2.7",
    apiKeyEnv: "MINIMAX_API_KEY",
    baseUrl: "https://api.minimax.io/anthropic",
    note: "MiniMax global Anthropic-compatible endpoint.",
  }),
  cloud({
    id: "minimax_openai",
    label: "MiniMax OpenAI-compatible",
    model: "MiniMax-M2.7",
    apiKeyEnv: "MINIMAX_API_KEY",
    baseUrl: "https://api.minimax.io/v1",
    note: "MiniMax OpenAI-compatible endpoint.",
  }),
  cloud({
    id: "minimax_coding_openai",
    label: "MiniMax Coding OpenAI-compatible",
    model: "MiniMax-M2.7",
    apiKeyEnv: "MINIMAX_CODING_API_KEY",
    baseUrl: `${MINIMAX_MAINLAND}/v1`,
    note: "MiniMax coding-plan OpenAI-compatible endpoint.",
  }),
  cloud({
    id: "minimax_coding_anthropic",
    label: "MiniMax Coding Anthropic-compatible",
    model: "MiniMax-M2.7",
    apiKeyEnv: "MINIMAX_CODING_API_KEY",
    baseUrl: `${MINIMAX_MAINLAND}/anthropic`,
    note: "MiniMax coding-plan Anthropic-shaped endpoint.",
  }),
  cloud({
    id: "mimo_openai",
    label: "MiMo OpenAI-compatible",
    model: "mimo-v2.5",
    apiKeyEnv: "MIMO_API_KEY",
    baseUrl: `${MIMO}/v1`,
    note: "MiMo coding-plan endpoint.",
  }),
  cloud({
    id: "mimo_anthropic",
    label: "MiMo Anthropic-compatible",
    model: "mimo-v2.5",
    apiKeyEnv: "MIMO_API_KEY",
    baseUrl: `${MIMO}/anthropic`,
    note: "MiMo coding-plan Anthropic-shaped endpoint.",
  }),
  cloud({
    id: "volcengine",
    label: "Volcengine Ark",
    model: "doubao-seed-2-0-lite-260215",
    apiKeyEnv: "VOLCENGINE_API_KEY",
    baseUrl: `${VOLCENGINE}/v3`,
    note: "Doubao tier profile.",
  }),
  cloud({
    id: "volcengine_coding_plan",
    label: "Volcengine Coding Plan",
    model: "doubao-seed-2.0-pro",
    apiKeyEnv: "VOLCENGINE_API_KEY",
    baseUrl: `${VOLCENGINE}/coding/v3`,
    note: "Volcengine coding-plan endpoint.",
  }),
  cloud({
    id: "zhipu",
    label: "Zhipu (Z.ai)",
    model: "glm-5",
    apiKeyEnv: "ZAI_API_KEY",
    baseUrl: "https://api.z.ai/api/paas/v4",
    note: "GLM tier profile.",
  }),
];

export const PROVIDER_BY_ID: ReadonlyMap<string, ProviderCatalogEntry> = new Map(
  PROVIDER_CATALOG.map((entry) => [entry.id, entry]),
);

/** What a provider needs. An unknown id gets OpenRouter's values, but keeps its own answer about the router. */
export function providerDefaults(provider: string): ProviderDefaults {
  const { model, baseUrl, apiKeyEnv, requiresApiKey } = PROVIDER_BY_ID.get(provider) ?? OPENROUTER;
  return { model, baseUrl, apiKeyEnv, requiresApiKey, routerSupported: supportsRouter(provider) };
}

/** Ids outside the catalog stay as they are: the gateway accepts more providers than setup lists. */
export function normalizeProvider(raw: unknown): string {
  return (typeof raw === "string" && raw.trim().toLowerCase()) || "openrouter";
}
