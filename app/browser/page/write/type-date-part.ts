import type { typeDatePart as TypeDatePart } from "./write.js";

export const typeDatePart: typeof TypeDatePart = async (part, text) => {
  if (!(part instanceof HTMLElement && part.role === "spinbutton" && part.isContentEditable)) return false;
  // Some pages learn only afterwards which part has the focus, or what it shows now.
  const settle = () => new Promise((done) => setTimeout(done));
  // If the last digits came from here, too, the part would put the next one behind them.
  part.blur();
  part.focus();
  await settle();
  let typed = "";
  for (const key of text) {
    const event = { bubbles: true, cancelable: true, composed: true };
    if (part.dispatchEvent(new KeyboardEvent("keydown", { ...event, key }))) {
      // A whole date is for the page to take apart.
      if (!/^[\p{L}\p{N}]+$/u.test(text)) return false;
      const input = { ...event, data: key, inputType: "insertText" };
      if (part.dispatchEvent(new InputEvent("beforeinput", input))) {
        // The page has completed what was typed, like "02" for 2, and waits for the next key in its place.
        if (part.textContent !== typed) getSelection()?.selectAllChildren(part);
        document.execCommand("insertText", false, key);
      }
    }
    typed += key;
    await settle();
  }
  return text !== "";
};
