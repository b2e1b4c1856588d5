import { type DevToolsPage, eventually } from "./devtools-page.ts";
import type { RunningApplication } from "./running-application.ts";

/** The Control UI once its live channel to the gateway is open. */
export async function connectedUi(application: RunningApplication): Promise<DevToolsPage> {
  const page = await application.controlUi();
  await page.until("document.querySelector('#pulse')?.textContent === 'Connected'");
  return page;
}

/** Goes to another view of the Control UI, as a click on its link does. */
export async function openView(page: DevToolsPage, path: string): Promise<void> {
  await page.run(`document.querySelector('nav a[href="${path}"]').click()`);
  // Some views ask the desktop first, and show only their heading until then.
  await page.until("document.querySelector('main > :not(header, .trouble)')");
}

export async function pressButton(page: DevToolsPage, label: string): Promise<void> {
  const button = `[...document.querySelectorAll("button")].find((one) => one.textContent === "${label}")`;
  await page.until(button);
  await page.run(`${button}.click()`);
}

/** The agent does an errand in the browser, or calls one of its tools. The request may name another conversation. */
export function browse<T>(page: DevToolsPage, request: object): Promise<T> {
  const body = JSON.stringify(JSON.stringify({ sessionKey: "chat", ...request }));
  return page.run(
    `fetch("/api/companion/browse", { method: "POST", body: ${body} }).then((answer) => answer.json())`,
  );
}

/** Types a path into the window that asks for files, a folder or a place, and presses Enter. */
export async function choosePath(application: RunningApplication, path: string): Promise<void> {
  const chooser = await application.page(/^about:blank/);
  await chooser.until("document.activeElement?.value");
  await chooser.run("document.activeElement.select()");
  await chooser.send("Input.insertText", { text: path });
  const enter = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 13, text: "\r", type: "keyDown" };
  // The window may close before it has answered.
  await chooser.send("Input.dispatchKeyEvent", enter).catch(() => {});
  await eventually("the window's end", () => chooser.hasGone);
}
