import type { Application } from "../platform/application.ts";
import type { UpdatePlatform } from "./finding/update-channel.ts";
import type { DesktopUpdateInstallMode } from "./update-snapshot.ts";

export interface UpdateGatesDeps {
  readonly application: Pick<
    Application,
    "arch" | "engineLocale" | "isInApplicationsFolder" | "isPackaged" | "platform" | "preferredLanguages"
  >;
  readonly environment: Readonly<NodeJS.ProcessEnv>;
  /** The user's switch for whatever goes to the network by itself. */
  desktopNetworkObservabilityDisabled(): boolean;
}

/** Whether and how this installation gets updates. Each answer is made anew, because the user's switch counts at once. */
export class UpdateGates {
  readonly #deps: UpdateGatesDeps;

  constructor(deps: UpdateGatesDeps) {
    this.#deps = deps;
  }

  /** A version that a build from the sources pretends to find. */
  get mockUpdateVersion(): string | null {
    const { application, environment } = this.#deps;
    if (application.isPackaged) return null;
    return environment.PELLOWMARSH_DESKTOP_MOCK_UPDATE_VERSION?.trim() || null;
  }

  /** The desktop looks for updates itself. On Linux nothing does. */
  get desktopUpdateManaged(): boolean {
    const { application, environment } = this.#deps;
    return (
      application.isPackaged &&
      ["darwin", "win32"].includes(application.platform) &&
      environment.PELLOWMARSH_DESKTOP_DISABLE_AUTO_UPDATE !== "1" &&
      !this.#deps.desktopNetworkObservabilityDisabled()
    );
  }

  get desktopUpdateMenuEnabled(): boolean {
    return this.desktopUpdateManaged || this.mockUpdateVersion !== null;
  }

  /** The native updater may be used. On Windows, it is only there to be tried out, and a variable turns it on. */
  get autoUpdateSupported(): boolean {
    const { application, environment } = this.#deps;
    const isWanted =
      application.platform === "darwin" || environment.PELLOWMARSH_DESKTOP_ENABLE_WIN_UPDATE === "1";
    return isWanted && this.desktopUpdateManaged;
  }

  /** An application that runs from a disk image can't be replaced by a newer one. */
  get macUpdateLocationOk(): boolean {
    return this.#deps.application.isInApplicationsFolder;
  }

  get nativeAutoUpdateEnabled(): boolean {
    return this.mockUpdateVersion !== null || (this.autoUpdateSupported && this.macUpdateLocationOk);
  }

  get desktopUpdateInstallMode(): DesktopUpdateInstallMode {
    if (this.nativeAutoUpdateEnabled) return "native";
    const isManual = this.#deps.application.platform === "win32" && this.desktopUpdateManaged;
    return isManual ? "manual" : "unsupported";
  }

  /** The desktop fetches the installer by itself, and starts it when the user wants. */
  get windowsInstallerActionsSupported(): boolean {
    const { application, environment } = this.#deps;
    return (
      application.arch === "x64" &&
      environment.PELLOWMARSH_DESKTOP_ENABLE_WIN_INSTALL !== "0" &&
      this.desktopUpdateInstallMode === "manual"
    );
  }

  get desktopUpdateAutomaticDownloadSupported(): boolean {
    return this.nativeAutoUpdateEnabled || this.windowsInstallerActionsSupported;
  }

  /** Releases have files for these two only. */
  get desktopUpdatePlatform(): UpdatePlatform | null {
    const { arch, platform } = this.#deps.application;
    const name = `${platform}-${arch}`;
    return name === "darwin-arm64" || name === "win32-x64" ? name : null;
  }

  get desktopUpdateLocaleTags(): readonly string[] {
    const { engineLocale, preferredLanguages } = this.#deps.application;
    return [...preferredLanguages, engineLocale];
  }
}
