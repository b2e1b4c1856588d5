export type SchemeName = "pellowmarsh-app" | "pellowmarsh-artifact";

/** Private address schemes, which a storage's `serve` answers. */
export interface Schemes {
  /**
   * One call, before ready. Each is standard and secure, may be fetched and can stream. Who may read an answer is for the
   * handler to decide, by the request's Origin: the engine may not ask for the headers of CORS.
   */
  declareSchemes(names: readonly SchemeName[]): void;
}
