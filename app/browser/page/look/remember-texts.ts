import type { rememberTexts as RememberTexts } from "./look.js";

/**
 * Remembers what stood in each long text, so that the agent writes over nothing that it hasn't seen. Short fields belong to one user,
 * and pages fill them from each other.
 */
export const rememberTexts: typeof RememberTexts = (elements) => {
  const CODE = ".CodeMirror, .ace_editor, .monaco-editor";
  const LINES = ".CodeMirror-code, .ace_text-layer, .view-lines";

  /** Editors add blanks and signs of their own. */
  const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, "");
  /** Leaves out what editors draw between the words, like the names of those who write there. */
  const writtenIn = (root: Element) => {
    const { FILTER_ACCEPT, FILTER_REJECT, SHOW_ELEMENT, SHOW_TEXT } = NodeFilter;
    const nodes = document.createTreeWalker(root, SHOW_ELEMENT | SHOW_TEXT, (node) =>
      node instanceof Element && node.matches("[contenteditable=false]") ? FILTER_REJECT : FILTER_ACCEPT,
    );
    let text = "";
    while (nodes.nextNode()) text += nodes.currentNode.nodeValue ?? "";
    return lettersOf(text);
  };

  /** Null for an element that holds no long text, or can't be written to. */
  const textOf = (element: Element | undefined) => {
    const isText = element instanceof HTMLTextAreaElement;
    const isEditor = element instanceof HTMLElement && element.isContentEditable;
    // The parts of a date change with each other.
    if (!(isText || isEditor || element?.matches(".native-edit-context")) || element.role === "spinbutton")
      return null;
    const code = element.closest(CODE)?.querySelector(LINES);
    return !code && isText ? lettersOf(element.value) : writtenIn(code ?? element);
  };

  const texts = elements.map(textOf);
  const isNew = (before: string | null, index: number) => {
    const now = textOf(elements[index]);
    // Many texts can be written to only after a click.
    return before !== null && Boolean(now) && now !== before;
  };
  let news: readonly boolean[] = [];
  return {
    hasNewText: (index) => {
      news = texts.map(isNew);
      return news[index] === true;
    },
    // What has changed in other fields while the agent wrote comes of its text, like a summary that repeats the title.
    acceptText: (written) => {
      for (const index of texts.keys()) {
        if (index === written || news[index] === false) texts[index] = textOf(elements[index]);
      }
      news = [];
    },
  };
};
