export type SchemeName = "pellowmarsh-app" | "pellowmarsh-artifact";

/** Private address schemes, which a storage's `serve` answers. */
export interface Schemes {
  /** One call, before ready. Each is standard and secure, may be fetched, obeys CORS and can stream. */
  declareSchemes(names: readonly SchemeName[]): void;
}
