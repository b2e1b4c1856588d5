import type { OpenAuthority } from "../../core/open-flow-authority.ts";

/**
 * A newer operation has taken the gateway over and drives it from here. Nothing went wrong, so the user doesn't see this error;
 * the word "superseded" in the text tells the telemetry the same.
 */
export class GatewayStartSupersededError extends Error {
  override readonly name = "GatewayStartSupersededError";
  readonly code = "gateway_start_superseded";

  constructor(message = "Desktop startup was superseded by a newer lifecycle operation.") {
    super(message);
  }
}

/** The right of a start: that of its open request, and of the series of restarts that it may belong to. */
export type GatewayStartAuthority = OpenAuthority;

/** An operation that must be alone with the profile refused the spawn. When it has settled, the gateway has to come back. */
export class GatewayStartCancelledError extends Error {
  override readonly name = "GatewayStartCancelledError";
  readonly code = "gateway_start_cancelled";

  constructor() {
    super("Gateway startup was cancelled by an active lifecycle or profile operation.");
  }
}
