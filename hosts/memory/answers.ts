import type { FileFilter, Question } from "../../app/platform/dialogs.ts";
import type { Plain } from "../../app/platform/events.ts";
import type { Page, Picture, UnloadQuestion } from "../../app/platform/pages.ts";
import type { CaptureSource, Storage } from "../../app/platform/storage.ts";
import type { AppWindow } from "../../app/platform/windows.ts";
import type { MemoryDownload } from "./downloads.ts";

type Later<T> = T | Promise<T>;

/**
 * How a load ends: with a document, or with the engine's code and number ("ERR_CONNECTION_REFUSED", -102). Headers that
 * speak of an attachment make a download of it.
 */
type LoadOutcome =
  | {
      readonly status?: number;
      readonly redirects?: readonly string[];
      readonly text?: string;
      readonly headers?: Readonly<Record<string, string>>;
    }
  | { readonly code: string; readonly number: number };

/** What the user, the pages and the network answer. A test replaces the members that matter to it. */
export interface Answers {
  askUser(question: Question, window: AppWindow | null): Later<number>;
  chooseSavePath(
    options: { readonly suggested: string; readonly filter?: FileFilter },
    window: AppWindow | null,
  ): Later<string | null>;
  choosePaths(
    options: { readonly title?: string; readonly kind: "files" | "folder"; readonly startFolder?: string },
    window: AppWindow | null,
  ): Later<readonly string[]>;
  /** Whether the user leaves a page that wants to stay. */
  leavesPage(question: UnloadQuestion): boolean;
  /** How a load ends that no private scheme answers. A promise that never settles is a load that hangs. */
  load(url: string, page: Page): Later<LoadOutcome>;
  /** How a download goes on that nobody has refused: `receivedBytes`, `progress`, and `end` at last. */
  download(item: MemoryDownload): void;
  runScript(code: string, page: Page, world: 1004 | 1005 | null): Later<Plain>;
  devTools(method: string, parameters: unknown, page: Page, sessionId: string | null): Later<unknown>;
  capture(page: Page): Later<Picture>;
  /** How often the page holds a text. With null nobody answers, and a test raises `findResult` itself. */
  countMatches(text: string, page: Page): number | null;
  /** The network behind `storage.fetch`. */
  fetch(request: Request, storage: Storage): Promise<Response>;
  /** The addresses behind a host's name. */
  resolve(hostname: string): Later<readonly string[]>;
  /** An error text, or nothing. */
  openPath(path: string): Later<string>;
  captureSources(): Later<readonly CaptureSource[]>;
  checkForUpdate(): Later<{ readonly available: boolean; readonly version: string }>;
  /** Completes when the updater has unpacked what it installs, and closes the windows. */
  prepareUpdate(): Later<void>;
}

/** A user who cancels everything, and a network that reaches this machine only. */
export function defaultAnswers(): Answers {
  return {
    countMatches: () => null,
    askUser: (question) => question.cancelButton,
    chooseSavePath: () => null,
    choosePaths: () => [],
    leavesPage: () => false,
    load: () => ({ status: 200 }),
    download: () => {},
    runScript: () => null,
    devTools: () => ({}),
    capture: () => ({ png: new Uint8Array(), width: 0, height: 0 }),
    fetch: async (request) => {
      if (!/^https?:\/\/(127\.0\.0\.1|\[::1\]|localhost)(:|\/)/.test(request.url)) {
        throw new Error("net::ERR_INTERNET_DISCONNECTED");
      }
      return fetch(request);
    },
    resolve: (hostname) => {
      if (/(^|\.)localhost$/.test(hostname)) return ["127.0.0.1"];
      throw new Error("net::ERR_NAME_NOT_RESOLVED");
    },
    openPath: () => "",
    captureSources: () => [],
    checkForUpdate: () => ({ available: false, version: "" }),
    prepareUpdate: () => {},
  };
}
