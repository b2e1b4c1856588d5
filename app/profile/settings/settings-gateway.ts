/** What the settings need of the gateway that serves the profile. */
export interface SettingsGateway {
  readonly gatewayState: { readonly url: string; readonly owned: boolean; readonly status: string };
  /** The start on its way, or null. */
  readonly gatewayStartPromise: Promise<unknown> | null;
  /** Whether a child of this process is the current gateway. */
  hasCurrentGatewayProcess(): boolean;
  /** Whether any child of this process lives, also one that is being stopped. */
  hasLiveGatewayProcess(): boolean;
  healthCheck(url: string): Promise<boolean>;
  /** The gateway comes back by itself after the last pause. */
  pause(reason: string): SettingsPause;
}

export interface SettingsPause extends Disposable {
  stopOwnedGatewayAndWait(): Promise<void>;
  /** The gateway comes afterwards, also when there was none before. */
  mustReturn(): void;
  stayAway(): void;
}
