import type { MessageKey } from "../core/messages/en.ts";
import type { UpdateErrorCode } from "../telemetry/reports.ts";
import {
  classifyDesktopUpdateError,
  desktopUpdateErrorMessage,
  updateTelemetryCode,
} from "./update-errors.ts";
import type { DesktopUpdateErrorCode } from "./update-snapshot.ts";
import type { UpdateMoment, UpdateState } from "./update-state.ts";

export interface UpdateFailuresDeps {
  readonly state: UpdateState;
  text(key: MessageKey): string;
  /** Whether the user waits for the check that runs. Answers true only once. */
  consumeManualRequest(): boolean;
}

/** Decides what the user hears of a failure: nothing, unless they wait for the check, or a download runs. */
export class UpdateFailures {
  readonly #deps: UpdateFailuresDeps;

  constructor(deps: UpdateFailuresDeps) {
    this.#deps = deps;
  }

  classify(error: unknown): DesktopUpdateErrorCode {
    const isDownloading = this.#deps.state.updateDownloadInProgress;
    return classifyDesktopUpdateError(error, isDownloading ? "download_failed" : "source_unreachable");
  }

  telemetryCode(error: unknown): UpdateErrorCode {
    return updateTelemetryCode(this.classify(error));
  }

  message(code: DesktopUpdateErrorCode): string {
    return this.#deps.text(desktopUpdateErrorMessage(code));
  }

  publish(key: MessageKey, errorCode: DesktopUpdateErrorCode | null): void {
    const { state, text } = this.#deps;
    state.setDesktopUpdateState({
      status: "error",
      progress: null,
      checkedAt: state.now(),
      error: text(key),
      errorCode,
    });
  }

  /** `before` is how things stood when the check began. If the user doesn't wait for it, everything is shown like that again. */
  showUpdateError(error: unknown, before?: UpdateMoment): void {
    const { state } = this.#deps;
    const isAsked = this.#deps.consumeManualRequest() || state.isDownloadWanted;
    if (isAsked) {
      const errorCode = this.classify(error);
      this.publish(desktopUpdateErrorMessage(errorCode), errorCode);
    } else if (before) {
      state.returnTo(before);
    } else {
      state.rest();
    }
  }
}
