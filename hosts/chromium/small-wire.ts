import type { Question } from "../../app/platform/dialogs.ts";

/** What the host and the pages of its own small windows say to each other. */

/** A message box. */
export interface BoxCard extends Question {
  readonly look: "box";
  /** What a text field holds at first. */
  readonly field?: string;
}

/** Lists folders, and takes a typed path. The first button chooses, the second one cancels. */
export interface ChooserCard {
  readonly look: "chooser";
  readonly title: string;
  readonly hint: string;
  /** Where it begins. */
  readonly path: string;
  readonly wants: "file" | "files" | "folder" | "save";
  readonly buttons: readonly [string, string];
  readonly words: Readonly<Record<"path" | "up" | "folder" | "empty" | "more", string>>;
}

interface DeskCard {
  readonly look: "desk";
}

export type Card = BoxCard | ChooserCard | DeskCard;

/** One thing on the desk that a person can answer. */
export interface DeskEntry {
  readonly item: number;
  readonly title: string;
  readonly text: string;
  /** A text field with this content, for a path or an answer. */
  readonly field: string | null;
  readonly buttons: readonly { readonly label: string; readonly isEnabled: boolean }[];
}

export interface FolderEntry {
  readonly name: string;
  readonly isFolder: boolean;
}

/** What lies in the folder of the typed path: only names that begin like the path's last part. */
export interface Listing {
  readonly folder: string;
  readonly entries: readonly FolderEntry[];
  /** How many more there are. */
  readonly more: number;
}

export type FromSmallWindow =
  | { readonly kind: "started" }
  | { readonly kind: "height"; readonly height: number }
  | { readonly kind: "answer"; readonly button: number; readonly field: string }
  | { readonly kind: "typed"; readonly text: string }
  | { readonly kind: "choose"; readonly paths: readonly string[]; readonly isSure: boolean }
  | { readonly kind: "desk"; readonly item: number; readonly button: number; readonly field: string };

export type ToSmallWindow =
  /** The listing for what was `typed`, and the new text of the path's field, if it changes. */
  | {
      readonly kind: "listing";
      readonly listing: Listing;
      readonly typed: string;
      readonly field: string | null;
    }
  /** `goOn` is the label of the button that chooses all the same, when that is possible. */
  | { readonly kind: "problem"; readonly text: string; readonly goOn: string | null }
  | { readonly kind: "desk"; readonly entries: readonly DeskEntry[] };
