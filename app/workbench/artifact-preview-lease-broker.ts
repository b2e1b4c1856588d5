import type { ArtifactPreviewLeaseResult } from "./artifact-preview-lease-contract.ts";
import type { ArtifactPreviewPayload } from "./native-workbench-surface-contract.ts";

const UNAVAILABLE: ArtifactPreviewLeaseResult = {
  ok: false,
  status: 503,
  code: "PREVIEW_BROKER_UNAVAILABLE",
  message: "The Desktop preview service is unavailable.",
};

/** Preview leases with the owned gateway. None is issued yet, so there is none to forget or revoke. */
export class ArtifactPreviewLeaseBroker {
  async create(_request: unknown): Promise<ArtifactPreviewLeaseResult> {
    return UNAVAILABLE;
  }
  async renew(_request: unknown): Promise<ArtifactPreviewLeaseResult> {
    return UNAVAILABLE;
  }
  async revoke(_request: unknown): Promise<ArtifactPreviewLeaseResult> {
    return UNAVAILABLE;
  }
  /** Whether this process has obtained the very lease that a surface wants to show. */
  authorizesSurface(_grant: ArtifactPreviewPayload): boolean {
    return false;
  }
  clear(): void {}
  async revokeAll(): Promise<void> {}
  async shutdown(_options?: { readonly signal?: AbortSignal }): Promise<void> {}
}
