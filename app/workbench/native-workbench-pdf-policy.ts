/** Lets the engine's PDF viewer load its own files, for frames that show a PDF and for no others. */
export class NativeWorkbenchPdfResourcePolicy {
  /** The page is gone, and its documents with it. */
  forgetPageContents(_pageId: number): void {}
}
