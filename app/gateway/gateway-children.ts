import type { ChildProcess } from "node:child_process";
import type { GatewayProcessLifecycleObserver } from "./gateway-lifecycle.ts";

/** The launch authority of one child: its nonce keys every proof. Set at spawn and never replaced. */
export interface GatewayProcessOwnershipContext {
  readonly nonce: string;
  readonly ownershipDir: string;
  readonly profileFingerprint: string;
  readonly port: number;
}

/** A child counts as exited once its handle reports an exit code or a terminating signal. */
export function hasGatewayProcessExited(child: ChildProcess | null | undefined): boolean {
  return child != null && (child.exitCode !== null || child.signalCode !== null);
}

/**
 * The table of the gateway's children. A child belongs to this process from its spawn until its exit has been observed, also when
 * it is no longer the current one.
 */
export class GatewayChildren {
  /** The current owned child. */
  current: ChildProcess | null = null;
  /** Children whose stop was requested. A child leaves at its close event, after its streams have closed. */
  readonly stopping = new Set<ChildProcess>();
  readonly ownershipContexts = new WeakMap<ChildProcess, GatewayProcessOwnershipContext>();
  /** Why a child has ended, if it was the current one until then. The start that waits for it fails with this error. */
  readonly failures = new WeakMap<ChildProcess, Error>();
  /** Hears what is asked of each child, so that the log can tell a requested end from a crash. */
  readonly diagnostics = new WeakMap<ChildProcess, GatewayProcessLifecycleObserver>();
  /** Children that lead a process group of their own, and are terminated with it. */
  readonly treeLeaders = new WeakSet<ChildProcess>();

  /** Every child that still belongs to this process and lives, each once. */
  live(currentIsOwned: boolean): ChildProcess[] {
    const candidates = [...this.stopping, currentIsOwned ? this.current : null];
    return [...new Set(candidates)].filter(
      (child): child is ChildProcess => child !== null && !hasGatewayProcessExited(child),
    );
  }
}
