import { expect, it } from "vitest";
import { MemoryHost } from "../../hosts/memory/host.ts";
import { systemClock } from "../core/clock.ts";
import { ExitState } from "../core/exit-state.ts";
import { DesktopWriterAdmission } from "../core/writer-admission.ts";
import { OnboardingFlows } from "./onboarding-flows.ts";

it.each<[string, (flows: OnboardingFlows, exit: ExitState) => unknown, boolean]>([
  ["skips it", (flows) => flows.skipActiveFlow(), true],
  ["closes its window", (flows) => flows.onboardingWindow?.close(), true],
  [
    "leaves the application",
    (flows, exit) => {
      exit.phase = "committed";
      flows.onboardingWindow?.destroy();
    },
    false,
  ],
  ["lets an import have the profile", (flows) => flows.dismissActiveFlow(), false],
])("ends the set-up of a user who %s, while its page still loads", async (_what, end, isAnswer) => {
  const host = new MemoryHost();
  const exit = new ExitState();
  const written: unknown[] = [];
  let failLoad = () => {};
  host.answers.load = () =>
    new Promise((resolve) => {
      failLoad = () => resolve({ code: "ERR_FAILED", number: -2 });
    });
  const flows = new OnboardingFlows({
    clock: systemClock,
    log: () => {},
    exit,
    writers: new DesktopWriterAdmission(),
    unansweredSetup: { write: async (setup) => void written.push(setup) },
    loadPendingMigrationProviderSetup: async () => null,
    createWindow: () => {
      const page = { devTools: false, dialogs: "off", spellCheck: false } as const;
      const window = host.windows.createWindow({ size: { width: 9, height: 9 }, page });
      // The engine gives the load up before the window has gone, and before anybody hears of that.
      window.closing.listen(() => failLoad());
      return window;
    },
    pageAddress: async () => "data:text/html,x",
    focusMainWindow: () => {},
    focusOnboardingWindow: () => {},
  });
  const run = flows.runOnboarding();
  await new Promise((resolve) => setImmediate(resolve));
  end(flows, exit);
  expect(await run).toBeNull();
  expect(written).toEqual(isAnswer ? [null] : []);
  expect(flows.hasAnswered).toBe(isAnswer);
});
