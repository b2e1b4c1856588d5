import type { pasteCode as PasteCode } from "./write.js";

export const pasteCode: typeof PasteCode = (field, code) => {
  const isCodeMirror = field.matches(".CodeMirror-code");
  if (!isCodeMirror && !field.matches(".monaco-editor :is(:read-write, .native-edit-context)")) return false;
  const isSelected = () => isCodeMirror && getSelection()?.isCollapsed === false;
  // With the keys of Vim or Emacs, nothing has been selected yet.
  if (isCodeMirror && !isSelected() && /[^\s\u200b]/.test(field.textContent)) return false;
  // A locked one takes whatever comes, and drops it.
  if (field.ariaAutoComplete === "none") return "locked";
  if (!code) {
    const key = { key: "Delete", code: "Delete", keyCode: 46, bubbles: true, cancelable: true };
    const isTaken = !field.dispatchEvent(new KeyboardEvent("keydown", key));
    return isSelected() ? "locked" : isTaken;
  }
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", code);
  // If the paste says nothing of files, newer editors look for some in the user's clipboard, and wait until the user allows it.
  clipboardData.setData("text/uri-list", "# none");
  const event = { bubbles: true, cancelable: true, composed: true, clipboardData };
  const isTaken = !field.dispatchEvent(new ClipboardEvent("paste", event));
  return isSelected() ? "locked" : isTaken;
};
