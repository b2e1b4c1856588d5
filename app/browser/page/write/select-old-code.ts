import type { selectOldCode as SelectOldCode } from "./write.js";

export const selectOldCode: typeof SelectOldCode = (field) => {
  // Code editors keep their text beside the field, and select it only for a key. Only their fields take a text.
  const CODE = ":is(.CodeMirror, .ace_editor, .monaco-editor) :is(:read-write, .native-edit-context)";
  if (!(field instanceof HTMLElement && field.matches(CODE))) return;
  const isMac = navigator.platform.startsWith("Mac");
  const key = { key: "a", code: "KeyA", keyCode: 65, ctrlKey: !isMac, metaKey: isMac };
  field.focus();
  field.dispatchEvent(new KeyboardEvent("keydown", { ...key, bubbles: true, cancelable: true }));
};
