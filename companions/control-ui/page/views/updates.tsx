import { Button, Facts, Section, useAnswer } from "../controls.tsx";
import type { ViewProps } from "../views.ts";
import "./updates.css";

interface Update {
  readonly status:
    | "idle"
    | "checking"
    | "available"
    | "not-available"
    | "downloading"
    | "downloaded"
    | "applying"
    | "error";
  readonly currentVersion: string;
  readonly latestVersion: string | null;
  readonly progress: number | null;
  readonly checkedAt: string | null;
  readonly error: string | null;
  readonly snoozedUntil: string | null;
  readonly canCheck: boolean;
  readonly canInstall: boolean;
  readonly installMode: "native" | "manual" | "unsupported";
  readonly releaseNotesUrl: string | null;
}

/** Which version runs, whether there is a newer one, and how far it has come. */
export function UpdatesView({ desktop }: ViewProps) {
  const { value: asked, error } = useAnswer(() => desktop.call<Update>("getUpdateState"));
  if (error) return <p class="error">{error}</p>;
  const update = (desktop.latest("onUpdateState")?.data as Update | undefined) ?? asked;
  if (!update) return null;
  const ask = (operation: string) => () => desktop.call(operation);
  if (!update.canCheck) {
    return (
      <Section title={`This is version ${update.currentVersion}`}>
        <p>This installation doesn't look for newer versions by itself.</p>
        <div class="row">
          <Button run={ask("openLatestDownloadPage")}>Open the download page</Button>
        </div>
      </Section>
    );
  }
  return (
    <Section title={`This is version ${update.currentVersion}`}>
      <p id="update" role="status">
        {told(update)}
      </p>
      {update.status === "downloading" && <progress max={100} value={update.progress ?? undefined} />}
      {update.error && (
        <p class="error" role="alert">
          {update.error}
        </p>
      )}
      <Actions update={update} ask={ask} />
      <Facts of={{ "Last looked": update.checkedAt && new Date(update.checkedAt).toLocaleString() }} />
    </Section>
  );
}

function told({ latestVersion, status, installMode }: Update): string {
  switch (status) {
    case "idle":
      return "Nobody has looked for a newer version yet.";
    case "checking":
      return "Looking for a newer version…";
    case "available":
      return `Version ${latestVersion} is available.`;
    case "not-available":
      return "You have the newest version.";
    case "downloading":
      return `Version ${latestVersion} is being downloaded. You can go on working.`;
    case "downloaded":
      return `Version ${latestVersion} is ready to be installed.`;
    case "applying":
      return `Your work is being saved, then version ${latestVersion} ${installMode === "manual" ? "installs itself" : "starts"}.`;
    case "error":
      return "That didn't work.";
  }
}

interface ActionsProps {
  readonly update: Update;
  readonly ask: (operation: string) => () => Promise<unknown>;
}

function Actions({ update, ask }: ActionsProps) {
  const { canInstall, installMode, latestVersion, releaseNotesUrl, snoozedUntil, status } = update;
  if (status === "checking" || status === "downloading" || status === "applying") return null;
  const isOffered = status === "available" || status === "downloaded";
  return (
    <div class="row">
      {status === "downloaded" && canInstall && (
        <Button look="main" run={ask("relaunchToUpdate")}>
          Quit and install
        </Button>
      )}
      {status === "downloaded" && installMode === "manual" && (
        <Button run={ask("downloadUpdate")}>Show installer</Button>
      )}
      {(status === "available" || (status === "error" && latestVersion !== null)) && (
        <Button look="main" run={ask("downloadUpdate")}>
          Download
        </Button>
      )}
      {isOffered && !snoozedUntil && <Button run={ask("dismissUpdate")}>Not today</Button>}
      {status !== "downloaded" && <Button run={ask("checkForUpdates")}>Check for updates</Button>}
      {isOffered && releaseNotesUrl && <a href={releaseNotesUrl}>What is new</a>}
    </div>
  );
}
