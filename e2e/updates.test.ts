import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { installCheckout } from "../companions/gateway/install.ts";
import { connectedUi, openView, pressButton } from "./control-ui.ts";
import { eventually } from "./devtools-page.ts";
import { Desk } from "./running-application.ts";

let desk: Desk;
beforeEach(() => {
  desk = new Desk();
});
afterEach((context) => desk.clear(context));

it("shows somebody who builds the update window a whole update that changes nothing", async () => {
  const build = join(process.cwd(), "build");
  const { root, runnerDirectory } = await installCheckout(desk.folder, {
    bundle: join(build, "companions", "gateway.cjs"),
    controlUi: join(build, "control-ui"),
  });
  const application = await desk.launch({
    words: ["--unpackaged"],
    environment: {
      PELLOWMARSH_DESKTOP_REPO_ROOT: root,
      PATH: `${runnerDirectory}:${process.env.PATH}:${desk.folder}`,
      PELLOWMARSH_DESKTOP_MOCK_UPDATE_VERSION: "1.3.0",
      PELLOWMARSH_DESKTOP_MOCK_UPDATE_DIALOG_RESPONSES: "0",
    },
  });
  await application.ready();
  const page = await connectedUi(application);
  await page.run(`{
    window.seen = [];
    pellowmarshDesktop.onUpdateState(({ status }) => seen.at(-1) === status || seen.push(status));
  }`);
  await openView(page, "/settings/updates");
  const text = "document.querySelector('#update')?.textContent";
  // The first check for updates comes by itself.
  await page.until(`${text} === "Version 1.3.0 is ready to be installed."`);
  await page.run(`fetch("/api/companion/tasks", { method: "POST", body: '{"seconds":600}' })`);
  // After "Cancel", the task goes on and the update stays ready.
  for (const answer of ["Cancel", "Quit"]) {
    await pressButton(page, "Quit and install");
    const question = await application.page(/^data:text\/html;charset=utf-8/);
    await question.until("document.body?.innerText.includes('Quitting will stop running tasks.')");
    expect(await page.run("seen")).not.toContain("applying");
    await pressButton(question, answer);
    await eventually("the question's end", () => question.hasGone);
  }
  await page.until("seen.includes('applying') && seen.at(-1) === 'downloaded'");
  await pressButton(page, "Not today");
  await page.until(
    "![...document.querySelectorAll('button')].some((one) => one.textContent === 'Not today')",
  );
  expect(application.output).toContain("[mock-updater] Mock update restart response=0");
  expect(await application.end("SIGTERM")).toBe(0);
});
