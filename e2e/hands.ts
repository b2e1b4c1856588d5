import type { DevToolsPage } from "./devtools-page.ts";

/** The user clicks on the first link, button or field that has this text or name; with `count` 2 it is a double click. */
export async function click(page: DevToolsPage, text: string, count = 1): Promise<void> {
  const find = `[...document.querySelectorAll("a, button, input")].find((one) =>
    [one.textContent, one.ariaLabel].includes(${JSON.stringify(text)}))`;
  // While the page is still being laid out, the element may move away from under the pointer.
  await page.until(`document.readyState === "complete" && ${find}`);
  // The engine drops what is pressed before the document has been on the screen.
  await page.until("performance.getEntriesByType('paint').length > 0");
  const place = await page.run<object>(`{
    const element = ${find};
    element.scrollIntoView({ block: "center" });
    const { x, y, height } = element.getBoundingClientRect();
    ({ x: x + 10, y: y + height / 2 });
  }`);
  for (let clickCount = 1; clickCount <= count; clickCount++) {
    // A hand isn't quicker, and the page has time to react to the first press.
    if (clickCount > 1) await new Promise((resolve) => setTimeout(resolve, 150));
    for (const type of ["mousePressed", "mouseReleased"]) {
      await page.send("Input.dispatchMouseEvent", { ...place, button: "left", clickCount, type });
    }
  }
}

/** Presses the keys with these names, and types all other texts. The window may close before it has answered. */
export async function type(page: DevToolsPage, ...inputs: readonly string[]): Promise<void> {
  const keys: Readonly<Record<string, number>> = { Tab: 9, Enter: 13, Escape: 27, F6: 117 };
  for (const input of inputs) {
    const code = keys[input];
    const press = { key: input, code: input, windowsVirtualKeyCode: code };
    const sent =
      code === undefined
        ? page.send("Input.insertText", { text: input })
        : page.send("Input.dispatchKeyEvent", {
            ...{ ...press, type: "keyDown" },
            ...(input === "Enter" && { text: "\r" }),
          });
    await sent.catch(() => {});
  }
}

/** Presses a letter together with the key that makes a command of it. */
export async function command(page: DevToolsPage, letter: string): Promise<void> {
  const key = { key: letter, code: `Key${letter.toUpperCase()}`, modifiers: 2 };
  const windowsVirtualKeyCode = letter.toUpperCase().charCodeAt(0);
  await page.send("Input.dispatchKeyEvent", { ...key, windowsVirtualKeyCode, type: "rawKeyDown" });
  await page.send("Input.dispatchKeyEvent", { ...key, windowsVirtualKeyCode, type: "keyUp" });
}
