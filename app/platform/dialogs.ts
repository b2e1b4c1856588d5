import type { AppWindow } from "./windows.ts";

export interface Question {
  readonly kind: "info" | "question" | "warning" | "error";
  readonly title: string;
  readonly message: string;
  readonly detail?: string;
  /** Plain buttons in the given order. */
  readonly buttons: readonly string[];
  readonly defaultButton: number;
  /** What closing the box gives. */
  readonly cancelButton: number;
}

export interface FileFilter {
  readonly name: string;
  readonly extensions: readonly string[];
}

export interface Dialogs {
  /**
   * When called before ready, the box may appear only once the application is ready. Resolves when closed; meanwhile the main
   * thread may stand still. May reject.
   */
  showErrorBox(title: string, text: string): Promise<void>;
  chooseSavePath(
    window: AppWindow | null,
    options: { readonly suggested: string; readonly filter?: FileFilter },
  ): Promise<string | null>;
  /** Answers the button's index. Modal when there is a window; the main thread goes on. */
  askUser(window: AppWindow | null, question: Question): Promise<number>;
  /** In the dialog's order; empty when cancelled. One path for a folder. */
  choosePaths(
    window: AppWindow | null,
    options: {
      /** The system's own when left out. */
      readonly title?: string;
      readonly kind: "files" | "folder";
      readonly startFolder?: string;
      /** macOS. */
      readonly canCreate?: boolean;
    },
  ): Promise<readonly string[]>;
}
