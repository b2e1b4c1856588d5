import type { MessageKey } from "../core/messages/en.ts";
import type { Dialogs } from "../platform/dialogs.ts";
import type { AppWindow } from "../platform/windows.ts";
import type { UpdateGates } from "./update-gates.ts";

export interface UpdateDialogsDeps {
  readonly dialogs: Pick<Dialogs, "askUser">;
  readonly environment: Readonly<NodeJS.ProcessEnv>;
  readonly gates: Pick<UpdateGates, "mockUpdateVersion">;
  text(key: MessageKey): string;
  currentMainWindow(): AppWindow | null;
}

export interface UpdateDialog {
  readonly kind: "info" | "error";
  readonly title: MessageKey;
  readonly message: MessageKey;
  /** Finished text. */
  readonly detail?: string;
}

/** The messages of an update that is being applied. Checks and downloads show theirs in the state alone. */
export class UpdateDialogs {
  readonly #deps: UpdateDialogsDeps;
  /** Answers that a variable gives to the dialogs of a mock update; null before the first dialog. */
  #scripted: number[] | null = null;

  constructor(deps: UpdateDialogsDeps) {
    this.#deps = deps;
  }

  /** Completes when the user has read it. */
  async showUpdateDialog({ kind, title, message, detail }: UpdateDialog): Promise<void> {
    const { currentMainWindow, dialogs, text } = this.#deps;
    const response = this.#nextMockUpdateDialogResponse();
    if (response !== null) {
      console.log(`[mock-updater] ${text(title)} response=${response}`);
      return;
    }
    const window = currentMainWindow();
    // On a hidden window nobody would see it.
    await dialogs.askUser(window?.isVisible ? window : null, {
      kind,
      title: text(title),
      message: text(message),
      ...(detail === undefined ? {} : { detail }),
      buttons: ["OK"],
      defaultButton: 0,
      cancelButton: 0,
    });
  }

  #nextMockUpdateDialogResponse(): number | null {
    const { environment, gates } = this.#deps;
    if (gates.mockUpdateVersion === null) return null;
    const script = environment.PELLOWMARSH_DESKTOP_MOCK_UPDATE_DIALOG_RESPONSES?.trim();
    this.#scripted ??= script ? script.split(",").map(Number) : [];
    const response = this.#scripted.shift();
    return Number.isInteger(response) ? (response ?? null) : null;
  }
}
