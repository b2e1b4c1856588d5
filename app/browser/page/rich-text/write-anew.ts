import type { writeAnew as WriteAnew } from "./rich-text.js";

export const writeAnew: typeof WriteAnew = async (make, editor, lines, text) => {
  const hand = make.richHand(editor);
  const settle = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  /** Hints can't be written to. */
  const ownLetters = () => make.readLines(editor).flatMap((line) => (line.isFixed ? [] : line.letters));
  const selectText = () => {
    const letters = ownLetters();
    const last = letters.at(-1);
    return hand.select(letters[0], last && { node: last.node, at: last.at + 1 });
  };
  const isPart = editor.parentElement?.isContentEditable;
  const empty = async () => {
    // What stays of a list or a quote would be one of the new text, too.
    const isEmpty = () => ownLetters().length === 0 && !editor.querySelector("li, blockquote");
    for (let tries = 0; tries < 3 && !isEmpty(); tries++) {
      (editor as HTMLElement).focus();
      // This leaves the editor's own paragraphs around the selection. In a part of an editor, it would select all of the editor.
      if (isPart) getSelection()?.selectAllChildren(editor);
      else document.execCommand("selectAll");
      // Where a picture or a table that can't be written to stands at the edge, that selects nothing, or all of the page. Some editors keep
      // such a thing whatever is selected, and all of the text with it.
      const selection = getSelection();
      const hasSelected = !selection?.isCollapsed && editor.contains(selection?.anchorNode ?? null);
      if (tries === 1 || !hasSelected) await selectText();
      await settle(120);
      hand.erase();
      await settle(50);
    }
    if (!isPart) return;
    // The focus alone leaves the caret in the last cell of a table.
    getSelection()?.selectAllChildren(editor);
    await settle(50);
  };

  await empty();
  // Chats attach a long text as a file. So it comes in parts, with the line breaks at their ends, where most editors take them as they are.
  // But where each paragraph is a field of its own, the next part would come into the first one.
  const parts = lines.isParagraph
    ? [text]
    : (text.replaceAll("\r", "").match(/[\s\S]{1,1000}$|[\s\S]{0,999}\n+|.+\n*/g) ?? []);
  for (const part of parts) hand.paste(part);
  // Editors that read Markdown join the parts, and lines without a blank one between them.
  const spaced = lines.hadParagraphs && !text.includes("\n\n") ? text.replaceAll("\n", "\n\n") : text;
  if (parts.length < 2 && spaced === text) return;
  await settle(50);
  const shown = lines.shown();
  const isCut =
    shown.length < lines.wanted.length && shown.at(-1)?.text.endsWith(lines.wanted.at(-1)?.text ?? "");
  if (!isCut && !lines.hasJoined() && (spaced === text || !lines.hasBreaks())) return;
  await empty();
  hand.paste(spaced);
};
