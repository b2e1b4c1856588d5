import type { Desktop } from "../desktop.ts";
import { chosenTheme } from "../theme.ts";
import { focusField } from "./focus-field.ts";
import type { Selection, SurfaceEvent } from "./surface-events.ts";
import type { Tab } from "./tab.ts";

/** What the user has written about something on a page. */
export interface Note {
  readonly id: string;
  readonly tabId: string;
  readonly selection: Selection;
  /** The page that it is about. */
  readonly url: string;
  /** Only for a preview, whose address changes: the path of the page in it. */
  readonly pagePath?: string;
  readonly body: string;
}

interface Result {
  readonly ok: boolean;
  readonly message?: string;
}

/** The user's notes. After each one, the user can point at the next thing at once, until Escape ends that. */
export class Notes {
  all: readonly Note[] = [];
  /** The tab in which the user may point at something. */
  pickingIn: string | null = null;
  /** What is being written. It is kept until it is saved or given up, whatever becomes of the page. */
  draft: Note | null = null;
  /** The desktop's editor is not there for the draft, so this page has a field for it. */
  isDraftHere = false;
  problem: { readonly tabId: string; readonly text: string } | null = null;
  readonly #desktop: Desktop;
  readonly #tabOf: (id: string) => Tab | undefined;

  constructor(desktop: Desktop, tabOf: (id: string) => Tab | undefined) {
    this.#desktop = desktop;
    this.#tabOf = tabOf;
    desktop.listen<SurfaceEvent>("onWorkbenchSurfaceEvent", (event) => this.#hear(event));
  }

  of(tab: Tab): readonly Note[] {
    return this.all.filter(({ tabId }) => tabId === tab.id);
  }

  /** Whether the tab holds something that the user has written. */
  isKeptBy(tab: Tab): boolean {
    return this.of(tab).length > 0 || (this.draft?.tabId === tab.id && this.draft.body.trim() !== "");
  }

  async pick(tab: Tab, enabled: boolean): Promise<void> {
    // The panel opens before the user points, so that the page does not move then.
    this.pickingIn = enabled ? tab.id : null;
    this.problem = null;
    this.#desktop.changed();
    // This has the desktop make its editor while the user still looks for something.
    if (enabled) void this.#desktop.call("getArtifactAnnotationCapabilities");
    const answer = await this.#ask("setArtifactAnnotationMode", tab.id, { enabled });
    if (answer.ok) return;
    if (enabled) this.pickingIn = null;
    this.problem = { tabId: tab.id, text: answer.message ?? "" };
    this.#desktop.changed();
  }

  write(body: string): void {
    if (this.draft) this.draft = { ...this.draft, body };
    this.#desktop.changed();
  }

  /** Saves the draft in this page's own field. */
  async save(): Promise<void> {
    const { draft } = this;
    if (!draft?.body.trim()) return;
    this.all = [...this.all, draft];
    await this.giveUp();
  }

  async giveUp(): Promise<void> {
    const { draft } = this;
    this.draft = null;
    this.isDraftHere = false;
    this.problem = null;
    this.#desktop.changed();
    if (!draft) return;
    await this.#ask("closeArtifactAnnotationOverlay", draft.tabId, { annotationId: draft.id });
  }

  remove(note: Note): void {
    this.all = this.all.filter((one) => one !== note);
    this.#desktop.changed();
  }

  /** Shows the element again that the note is about. */
  async find({ pagePath, selection, tabId, url }: Note): Promise<void> {
    const { locatorHint, targetRef } = selection;
    const present = this.#tabOf(tabId)?.page.url ?? "";
    const isThere = pagePath === undefined ? isSamePage(present, url) : pagePathOf(present) === pagePath;
    this.problem = isThere ? null : { tabId, text: `This note is about ${pagePath || url}` };
    this.#desktop.changed();
    if (!isThere) return;
    const request = { surfaceId: tabId, targetRef, locatorHint, ...(pagePath && { pagePath }) };
    await this.#desktop.call("focusWorkbenchAnnotation", request);
  }

  #hear(event: SurfaceEvent): void {
    const { surfaceId } = event;
    switch (event.type) {
      case "annotation-picker-state":
        if (event.detail.enabled) this.pickingIn = surfaceId;
        else if (this.pickingIn === surfaceId) this.pickingIn = null;
        break;
      case "escape":
        if (this.pickingIn === surfaceId) void this.#endPicking(surfaceId);
        break;
      case "blocked-action":
        if (event.detail.action !== "annotation-picker" || this.pickingIn !== surfaceId) break;
        this.problem = {
          tabId: surfaceId,
          text: "Nothing can be written about that. Try something beside it.",
        };
        if (event.detail.code) this.pickingIn = null;
        break;
      case "annotation-selected":
        this.pickingIn = null;
        void this.#begin(surfaceId, event.detail.selection);
        break;
      case "annotation-draft-change":
        if (event.detail.annotationId === this.draft?.id) this.write(event.detail.body);
        break;
      case "annotation-record-current":
        void this.#record(event.detail.annotationId, event.detail.body);
        break;
      case "annotation-cancel":
        if (event.detail.annotationId === this.draft?.id) this.#cancelled(surfaceId, event.detail.reason);
        break;
      case "annotation-overlay-fallback":
        if (event.detail.annotationId === this.draft?.id) this.#takeOver("Write your note here.");
        break;
    }
  }

  /** The desktop's editor has closed. A text is given up only when the user has cancelled it, or closes its tab. */
  #cancelled(tabId: string, reason: string): void {
    const tab = this.#tabOf(tabId);
    const isUnwanted = reason === "user-cancelled" || !tab || tab.isClosing;
    if (!isUnwanted && this.draft?.body.trim()) this.#takeOver("What you wrote is still here.");
    // The element went while the user was about to begin.
    else if (!isUnwanted && reason === "selection-stale") this.#takeOver("Write your note here.");
    else void this.giveUp();
  }

  async #endPicking(tabId: string): Promise<void> {
    const tab = this.#tabOf(tabId);
    if (tab) await this.pick(tab, false);
  }

  async #begin(tabId: string, selection: Selection): Promise<void> {
    // A text that still stands in this page's field becomes a note, so that it isn't lost.
    if (this.draft?.body.trim()) this.all = [...this.all, this.draft];
    this.isDraftHere = false;
    const { content, page } = this.#tabOf(tabId) ?? {};
    const url = page?.url ?? "";
    const id = crypto.randomUUID();
    const place = content?.kind === "preview" && { pagePath: pagePathOf(url) };
    this.draft = { id, tabId, selection, url, ...place, body: "" };
    this.problem = null;
    this.#desktop.changed();
    const own = { selectionId: selection.selectionId, annotationId: id, overlayEditorVersion: 2 };
    const editorState = { batchCount: 0, busy: false, theme: chosenTheme() };
    const answer = await this.#ask("showArtifactAnnotationOverlay", tabId, { ...own, editorState });
    if (!answer.ok && this.draft?.id === id) this.#takeOver("Write your note here.");
  }

  /** Saves the note, and has the desktop switch the picker on before the editor closes. The note stays when that fails. */
  async #record(annotationId: string, body: string): Promise<void> {
    const { draft } = this;
    if (draft?.id !== annotationId) return;
    this.all = [...this.all, { ...draft, body }];
    this.draft = null;
    this.#desktop.changed();
    const request = { annotationId, rearm: true };
    const answer = await this.#ask("closeArtifactAnnotationOverlay", draft.tabId, request);
    if (answer.ok) return;
    await this.#ask("closeArtifactAnnotationOverlay", draft.tabId, { annotationId });
    this.pickingIn = null;
    this.#desktop.changed();
  }

  #takeOver(text: string): void {
    if (!this.draft) return;
    this.isDraftHere = true;
    this.problem = { tabId: this.draft.tabId, text };
    this.#desktop.changed();
    // An open menu keeps the keyboard: its Escape must not give the note up.
    if (!document.querySelector("[role=menu]")) focusField("note");
  }

  #ask(operation: string, surfaceId: string, more: object = {}): Promise<Result> {
    return this.#desktop.call<Result>(operation, { version: 4, surfaceId, ...more });
  }
}

/** Addresses of one page differ only behind the "#". */
function isSamePage(one: string, other: string): boolean {
  return one.split("#", 1)[0] === other.split("#", 1)[0];
}

/** Not every address can be decoded: "50%-off" is one too. */
function pagePathOf(url: string): string {
  try {
    return decodeURIComponent(new URL(url).pathname.slice(1));
  } catch {
    return "";
  }
}
