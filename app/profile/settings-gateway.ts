/** What the settings need of the gateway that serves the profile. */
export interface SettingsGateway {
  readonly gatewayState: { readonly url: string; readonly owned: boolean };
  /** The start on its way, or null. */
  readonly gatewayStartPromise: Promise<unknown> | null;
  /** Whether a child of this process is the current gateway. */
  hasCurrentGatewayProcess(): boolean;
  /** Whether any child of this process lives, also one that is being stopped. */
  hasLiveGatewayProcess(): boolean;
  healthCheck(url: string): Promise<boolean>;
  stopOwnedGatewayAndWait(): Promise<void>;
  clearReusableGatewayState(): void;
  cancelGatewayUnexpectedExitRestart(reason: string): void;
  /** Leaves word that the gateway has to come back after the operation that keeps it away. */
  noteCancelledStart(): void;
  /** Whether the gateway is owed to the user: its start was cancelled, and nobody has started it since. */
  takeCancelledStart(): boolean;
}
