/** What the Control UI asks about preview leases, and what it gets. The bridge's table reads it, so it knows no Node.js. */

/** The answer to a lease operation. The status is an HTTP status. */
export type ArtifactPreviewLeaseResult =
  | { readonly ok: true; readonly status: number; readonly payload?: unknown }
  | { readonly ok: false; readonly status: number; readonly code: string; readonly message: string };
