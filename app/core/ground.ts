import type { Application } from "../platform/application.ts";
import type { Clock } from "./clock.ts";
import { Departure } from "./departure.ts";
import { createDesktopLog, createDesktopStartupLog } from "./desktop-log.ts";
import { ExitState } from "./exit-state.ts";
import { Leaving } from "./leaving.ts";
import { DesktopLocale } from "./locale.ts";
import type { MessageKey } from "./messages/en.ts";
import { OpenFlowAuthority } from "./open-flow-authority.ts";
import { DesktopProfiles } from "./profile-paths.ts";
import { StartupStages } from "./startup-stages.ts";
import { DesktopWriterAdmission } from "./writer-admission.ts";

export type Ground = ReturnType<typeof createGround>;

/** What every room stands on. Nothing is written before the first record of the log. */
export function createGround(
  application: Application,
  { clock, environment }: { readonly clock: Clock; readonly environment: Readonly<NodeJS.ProcessEnv> },
) {
  const desktopProcessStartedAt = clock.wall();
  const { log, holdLog } = createDesktopLog(application);
  const startupLog = createDesktopStartupLog(log, clock, desktopProcessStartedAt);
  const exit = new ExitState();
  const profiles = new DesktopProfiles(application);
  const locale = new DesktopLocale(application);
  return {
    application,
    clock,
    environment,
    desktopProcessStartedAt,
    log,
    holdLog,
    startupLog,
    stages: new StartupStages(clock, startupLog),
    exit,
    departure: new Departure(application),
    leaving: new Leaving(log),
    profiles,
    writers: new DesktopWriterAdmission(),
    openFlow: new OpenFlowAuthority(exit, profiles),
    locale,
    /** Looks up a text in the current language. */
    text: (key: MessageKey) => locale.text(key),
  };
}
