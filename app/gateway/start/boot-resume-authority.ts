import type { ChildProcess } from "node:child_process";
import type { Authority } from "../../core/authority.ts";
import type { ExitState } from "../../core/exit-state.ts";
import type { OpenFlowAuthority } from "../../core/open-flow-authority.ts";
import type { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import { type GatewayChildren, hasGatewayProcessExited } from "../gateway-children.ts";
import type { GatewayConnection } from "../gateway-connection.ts";

/** The right to bring one exact child up: it ends with the child, with a newer open request and with every exit. */
export interface BootResumeAuthority extends Authority {
  readonly child: ChildProcess;
}

export interface BootResumeAuthorityDeps {
  readonly exit: ExitState;
  readonly openFlow: OpenFlowAuthority;
  readonly writers: Pick<DesktopWriterAdmission, "closed">;
  readonly children: GatewayChildren;
  readonly connection: Pick<GatewayConnection, "gatewayProfileKey" | "gatewayState">;
}

/** The right to bring up the living owned child; null when there is none. */
export function currentBootResumeAuthority(deps: BootResumeAuthorityDeps): BootResumeAuthority | null {
  const { children, connection, exit, openFlow, writers } = deps;
  const child = children.current;
  const isLiving = () =>
    child !== null &&
    children.current === child &&
    !hasGatewayProcessExited(child) &&
    connection.gatewayState.owned;
  if (!child || !isLiving() || connection.gatewayProfileKey === null) return null;
  const open = openFlow.take();
  const isCurrent = () =>
    open.isCurrent() &&
    exit.isStaying &&
    !writers.closed &&
    isLiving() &&
    connection.gatewayProfileKey === open.profileKey;
  return { child, isCurrent };
}
