import { readFileSync } from "node:fs";
import { join } from "node:path";
import { atomicWriteFile } from "./atomic-write-file.ts";
import type { DesktopLog } from "./desktop-log.ts";
import {
  type DesktopPreferences,
  type DesktopPreferencesRecord,
  defaultDesktopPreferences,
  isBoolean,
  isOneOf,
  normalizeDesktopPreferences,
  serializeDesktopPreferences,
} from "./desktop-preferences.ts";
import {
  type ChangeablePreferences,
  DESKTOP_MAIN_WINDOW_CLOSE_BEHAVIORS,
  DESKTOP_WORKBENCH_PREVIEW_MODES,
  type DesktopPreferencesSnapshot,
} from "./desktop-preferences-snapshot.ts";
import { canRunInBackground } from "./desktop-window-lifecycle.ts";
import { messageOf } from "./message-of.ts";
import { onceFree } from "./once-free.ts";
import { recordOf } from "./record.ts";

export interface DesktopPreferencesDeps {
  readonly application: { readonly userDataDir: string; readonly platform: NodeJS.Platform };
  readonly environment: Readonly<Record<string, string | undefined>>;
  readonly log: DesktopLog;
  /** Whether the Windows tray icon exists. */
  hasWindowsTray(): boolean;
}

interface PatchRule {
  readonly member: keyof DesktopPreferences;
  readonly refusal: string;
  isValid(value: unknown): boolean;
}

/** What a page may change: the member of the document that keeps it, and the refusal for a wrong value. */
const PATCH: Readonly<Record<keyof ChangeablePreferences, PatchRule>> = {
  mainWindowCloseBehavior: {
    member: "main_window_close_behavior",
    isValid: isOneOf(DESKTOP_MAIN_WINDOW_CLOSE_BEHAVIORS),
    refusal: "Choose a supported main-window close behavior.",
  },
  workbenchPreviewMode: {
    member: "workbench_preview_mode",
    isValid: isOneOf(DESKTOP_WORKBENCH_PREVIEW_MODES),
    refusal: "Choose a supported Workbench preview mode.",
  },
  workbenchPreviewNoticeShown: {
    member: "workbench_preview_notice_shown",
    isValid: isBoolean,
    refusal: "The Workbench preview notice state is invalid.",
  },
  sandboxUnavailableWarningSuppressed: {
    member: "sandbox_unavailable_warning_suppressed",
    isValid: isBoolean,
    refusal: "The sandbox availability warning preference is invalid.",
  },
};

/** The few choices that belong to the shell. Read once, then written one change at a time, in order. */
export class DesktopPreferencesStore {
  readonly #deps: DesktopPreferencesDeps;
  #cache: DesktopPreferencesRecord | null = null;
  #queue: Promise<unknown> = Promise.resolve();

  constructor(deps: DesktopPreferencesDeps) {
    this.#deps = deps;
  }

  get record(): DesktopPreferencesRecord {
    try {
      return this.#load();
    } catch (error) {
      this.#deps.log("desktop_preferences_load_failed", { error: messageOf(error) });
      // Another program has the file. The next call reads it again, and these defaults must never be written over it.
      return { value: defaultDesktopPreferences(this.#deps.application.platform), writable: false };
    }
  }

  get canRunInBackground(): boolean {
    return canRunInBackground(this.#deps.application.platform, this.#deps.hasWindowsTray());
  }

  snapshot(): DesktopPreferencesSnapshot {
    const { value } = this.record;
    const isForcedOffline = this.#deps.environment.PELLOWMARSH_PREVIEW_FORCE_OFFLINE === "1";
    const { platform } = this.#deps.application;
    return {
      schemaVersion: 3,
      mainWindowCloseBehavior: value.main_window_close_behavior,
      workbenchPreviewMode: value.workbench_preview_mode,
      effectiveWorkbenchPreviewMode: isForcedOffline ? "offline" : value.workbench_preview_mode,
      workbenchPreviewNoticeShown: value.workbench_preview_notice_shown,
      sandboxUnavailableWarningSuppressed: value.sandbox_unavailable_warning_suppressed,
      workbenchPreviewForcedOffline: isForcedOffline,
      canRunInBackground: this.canRunInBackground,
      platform: platform === "darwin" || platform === "win32" || platform === "linux" ? platform : "other",
    };
  }

  /** Checks a page's change at once, and completes after it has been written. */
  async save(payload: unknown): Promise<DesktopPreferencesSnapshot> {
    const patch = recordOf(payload) ?? {};
    const changes: Record<string, unknown> = {};
    for (const [name, { member, isValid, refusal }] of Object.entries(PATCH)) {
      const value = patch[name];
      if (value === undefined) continue;
      if (!isValid(value)) throw new Error(refusal);
      if (name === "mainWindowCloseBehavior" && value !== "quit" && !this.canRunInBackground) {
        throw new Error("Background window mode is unavailable because no restore surface is active.");
      }
      changes[member] = value;
    }
    if (Object.keys(changes).length === 0) throw new Error("No supported Desktop preference was provided.");
    return this.enqueue((current) => ({ ...current, ...changes }));
  }

  /** The balloon was shown. Further closes of this run know it before the write has finished. */
  markBackgroundCloseNoticeShown(): void {
    const { value, writable } = this.record;
    if (!writable || value.background_close_notice_shown) return;
    this.#cache = { value: { ...value, background_close_notice_shown: true }, writable };
    this.enqueue((current) => ({ ...current, background_close_notice_shown: true })).catch((error: Error) =>
      this.#deps.log("background_close_notice_persist_failed", { error: error.message }),
    );
  }

  /** Applies a change to the document that is current when its turn comes. */
  enqueue(change: (current: DesktopPreferences) => DesktopPreferences): Promise<DesktopPreferencesSnapshot> {
    const operation = this.#queue.then(async () => {
      const { value, writable } = await onceFree(async () => this.#load());
      if (!writable) {
        throw new Error(
          "Desktop preferences were written by a newer Pellowmarsh version and were not changed.",
        );
      }
      const next = change(value);
      await atomicWriteFile(this.#path, serializeDesktopPreferences(next), 0o600);
      // The notice may have been marked while the file was written; the older flag must not come back.
      const isNoticeShown =
        next.background_close_notice_shown || this.record.value.background_close_notice_shown;
      this.#cache = { value: { ...next, background_close_notice_shown: isNoticeShown }, writable: true };
      return this.snapshot();
    });
    this.#queue = operation.catch(() => {});
    return operation;
  }

  /** Fails while another program has the file. */
  #load(): DesktopPreferencesRecord {
    this.#cache ??= this.#read();
    return this.#cache;
  }

  #read(): DesktopPreferencesRecord {
    const { platform } = this.#deps.application;
    try {
      // Some editors put a mark before the text.
      const text = readFileSync(this.#path, "utf8").replace(/^\uFEFF/, "");
      return normalizeDesktopPreferences(JSON.parse(text), platform);
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (code === "EBUSY") throw error;
      if (code !== "ENOENT") this.#deps.log("desktop_preferences_load_failed", { error: messageOf(error) });
      return { value: defaultDesktopPreferences(platform), writable: true };
    }
  }

  get #path(): string {
    return join(this.#deps.application.userDataDir, "desktop-preferences.json");
  }
}
