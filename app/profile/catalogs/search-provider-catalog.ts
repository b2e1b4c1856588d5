/** The web-search services that the agent can use. DuckDuckGo needs no key and is the default everywhere. */
export interface SearchProviderCatalogEntry {
  readonly providerId: string;
  readonly label: string;
  /** The variable under which the gateway receives the key; empty when there is none. */
  readonly envKey: string;
  readonly requiresApiKey: boolean;
  readonly note: string;
  readonly keyPlaceholder: string;
}

const DUCKDUCKGO: SearchProviderCatalogEntry = {
  providerId: "duckduckgo",
  label: "DuckDuckGo",
  envKey: "",
  requiresApiKey: false,
  note: "No key required. Good default for getting started.",
  keyPlaceholder: "not required",
};

function keyed(providerId: string, label: string, envKey: string, note: string): SearchProviderCatalogEntry {
  return { providerId, label, envKey, requiresApiKey: true, note, keyPlaceholder: envKey };
}

export const SEARCH_PROVIDER_CATALOG: readonly SearchProviderCatalogEntry[] = [
  DUCKDUCKGO,
  keyed("bocha", "Bocha", "BOCHA_SEARCH_API_KEY", "Web search with inline summaries and freshness support."),
  keyed("brave", "Brave Search", "BRAVE_SEARCH_API_KEY", "Managed search access with freshness support."),
  keyed("tavily", "Tavily", "TAVILY_API_KEY", "Freshness-oriented web search for current research."),
  keyed("exa", "Exa", "EXA_API_KEY", "Semantic and content-oriented search for research workflows."),
  keyed(
    "iqs",
    "Alibaba Cloud IQS",
    "IQS_SEARCH_API_KEY",
    "Alibaba Cloud web search tuned for agents, with strong Chinese-web coverage.",
  ),
];

export const DEFAULT_SEARCH_PROVIDER = DUCKDUCKGO.providerId;

export function searchProviderDefaults(provider: string): SearchProviderCatalogEntry {
  return SEARCH_PROVIDER_CATALOG.find(({ providerId }) => providerId === provider) ?? DUCKDUCKGO;
}

/** What people call it. */
export function searchProviderLabel(provider: string): string {
  return SEARCH_PROVIDER_CATALOG.find(({ providerId }) => providerId === provider)?.label ?? provider;
}

/** The id of a catalog row; anything else means the default. */
export function normalizeSearchProvider(raw: unknown): string {
  return searchProviderDefaults(typeof raw === "string" ? raw.trim().toLowerCase() : "").providerId;
}
