import { afterAll, beforeAll, expect, it } from "vitest";
import type { Services } from "../companions/services/testing.ts";
import { connectedUi } from "./control-ui.ts";
import type { DevToolsPage } from "./devtools-page.ts";
import { Desk, type RunningApplication } from "./running-application.ts";
import { Surfaces } from "./surfaces.ts";

/** The gateway's agent runs errands in the user's own tabs, on a site made for it. */

let desk: Desk;
let services: Services;
let application: RunningApplication;
let ui: DevToolsPage;
let surfaces: Surfaces;

beforeAll(async () => {
  desk = new Desk();
  services = await desk.startServices();
  application = await desk.launch();
  ui = await connectedUi(application);
  surfaces = await Surfaces.of(ui);
});
afterAll(async () => {
  await desk.clear();
  await services.end();
});

interface Report {
  readonly report?: string;
  readonly stopped?: string;
  readonly targetRef: string;
}

function browse<T>(request: object): Promise<T> {
  const body = JSON.stringify(JSON.stringify({ sessionKey: "chat", ...request }));
  return ui.run(
    `fetch("/api/companion/browse", { method: "POST", body: ${body} }).then((answer) => answer.json())`,
  );
}

interface Result {
  readonly structuredContent: Readonly<Record<string, unknown>>;
  readonly content: readonly Readonly<Record<string, string>>[];
}
const call = (tool: string, own: object) => browse<Result>({ tool, arguments: own });

it.each([
  ["fill the form", "Thank you"],
  ["answer the prompt", "answered Otter"],
  ["borrow a drill", "Ada"],
])("can %s", async (errand, told) => {
  expect(await browse<Report>({ errand, site: services.site })).toMatchObject({
    report: expect.stringContaining(told),
  });
});

it("works in a tab that the user sees, and that asks the user too", async () => {
  const { structuredContent: tab } = await call("browser_open", { url: `${services.site}/dialogs` });
  const { targetRef } = tab;
  const opened = (await surfaces.all("browser-opened")).at(-1);
  expect(opened?.detail).toMatchObject({ targetRef });
  await surfaces.place(opened?.surfaceId ?? "", 600);

  const { structuredContent: seen, content } = await call("browser_observe", { targetRef });
  expect(content[1]?.type).toBe("image");
  const { refs } = seen.observation as {
    readonly refs: readonly { readonly ref: string; readonly name: string }[];
  };
  const { ref } = refs.find(({ name }) => name === "Ask for a word") ?? {};
  const { structuredContent: asked } = await call("browser_act", { targetRef, action: "click", ref });
  expect(asked).toMatchObject({ performed: false, execution: { state: "blocked" } });

  const question = await application.page(/^data:text\/html/);
  await question.until("document.activeElement?.name === 'answer'");
  expect(await question.run("document.querySelector('#origin').textContent")).toBe(services.site);
  await question.run(
    "document.activeElement.value = 'Beaver'; document.querySelector('[type=submit]').click()",
  );
  const { structuredContent: after } = await call("browser_observe", { targetRef });
  expect(after).toMatchObject({ observation: { text: expect.stringContaining("answered Beaver") } });
});
