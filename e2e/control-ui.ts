import type { DevToolsPage } from "./devtools-page.ts";
import type { RunningApplication } from "./running-application.ts";

/** The Control UI once its live channel to the gateway is open. */
export async function connectedUi(application: RunningApplication): Promise<DevToolsPage> {
  const page = await application.controlUi();
  await page.until("document.querySelector('#pulse')?.textContent === 'Connected'");
  return page;
}

/** Goes to another of its pages, as a click on its link does. */
export async function openView(page: DevToolsPage, path: string): Promise<void> {
  await page.run(`document.querySelector('nav a[href="${path}"]').click()`);
  // Some ask the desktop first, and stand there with nothing but their heading meanwhile.
  await page.until("document.querySelector('main > :not(header, .trouble)')");
}

export async function pressButton(page: DevToolsPage, label: string): Promise<void> {
  const button = `[...document.querySelectorAll("button")].find((one) => one.textContent === "${label}")`;
  await page.until(button);
  await page.run(`${button}.click()`);
}
