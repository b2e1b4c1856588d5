/*
 * Leads from a list of candidates to the import of one. A first `migrationSummary` without a
 * source fills the list; asking again with a `source` gives the summary in `chosen`, which
 * `Preview` explains. Its `previewId` is what `migrationRun` gets, so an import needs a summary
 * first. `OtherFolder` feeds a picked folder into the same path. After a success `chosen` is
 * cleared and the preview goes away.
 */
import { useState } from "preact/hooks";
import { Button, Choice, Facts, Field, Section, useAnswer } from "../controls.tsx";
import {
  type Candidate,
  errorsOf,
  type ImportResult,
  KINDS,
  outcomeOf,
  replacesData,
  type SourceKind,
  type Summary,
} from "../imports.ts";
import { LastImport } from "../last-import.tsx";
import { PutOff } from "../put-off.tsx";
import type { ViewProps } from "../views.ts";

/** Finds older installations, shows what an import would do, and imports one. */
export function ImportView({ desktop, gateway }: ViewProps) {
  // Part of the key of the question below: a picked folder raises it, which turns `true 0` into
  // `true 1`.
  const [searches, setSearches] = useState(0);
  const [chosen, setChosen] = useState<Summary | null>(null);
  const isReady = gateway.connection?.status === "ready";
  const { value: found, error } = useAnswer(
    async () => (isReady ? desktop.call<Summary>("migrationSummary", {}) : null),
    `${isReady} ${searches}`,
  );
  const look = async ({ path }: Pick<Candidate, "path">) =>
    setChosen(await desktop.call<Summary>("migrationSummary", { source: path }));
  // While the gateway isn't ready, `found` is null as well, which must not pass for a search.
  const isSearching = isReady && !found && !error;
  // Once a candidate was looked at, the list shows the candidates of its summary in place of those
  // found at first. With `previewId` as its key, another preview gets a fresh `Preview`, so the
  // outcome text of an earlier one doesn't remain.
  return (
    <>
      <PutOff desktop={desktop} />
      <LastImport desktop={desktop} gateway={gateway} />
      <Section title="Older installations on this computer">
        {error && <p class="error">{error}</p>}
        {isSearching && <p class="muted">Looking for them…</p>}
        {!isReady && <p class="muted">They can be shown as soon as the agent's gateway is ready.</p>}
        {found?.candidates?.length === 0 && <p class="muted">There is none where they usually are.</p>}
        <ul class="list">
          {(chosen ?? found)?.candidates?.map((each) => (
            <li key={each.path}>
              <Described {...each} />
              <Button run={() => look(each)}>Have a closer look</Button>
            </li>
          ))}
        </ul>
        <OtherFolder
          desktop={desktop}
          picked={async (candidate) => {
            setSearches((count) => count + 1);
            await look(candidate);
          }}
        />
      </Section>
      {chosen && (
        <Preview key={chosen.previewId} summary={chosen} desktop={desktop} imported={() => setChosen(null)} />
      )}
    </>
  );
}

function Described({
  estimated_activity_at,
  kind,
  path,
  previously_imported,
  session_count,
  version,
}: Candidate) {
  // Facts that are missing become null, false or empty and are dropped by `filter(Boolean)`. A
  // count of 0 stays, as the text "0 conversations", and 1 gets the singular.
  const facts = [
    KINDS[kind],
    version && `version ${version}`,
    session_count !== null && (session_count === 1 ? "1 conversation" : `${session_count} conversations`),
    estimated_activity_at && `last used ${new Date(estimated_activity_at).toLocaleDateString()}`,
  ];
  return (
    <span>
      {path} {previously_imported && <span class="tag">imported before</span>}
      <br />
      <small>{facts.filter(Boolean).join(", ")}</small>
    </span>
  );
}

interface OtherFolderProps extends Pick<ViewProps, "desktop"> {
  readonly picked: (candidate: Candidate) => Promise<void>;
}

/**
 * `aborted` tells a choice that was broken off from a failure: `browse` stays silent on the first
 * and throws on the second.
 */
type Picked =
  | { readonly ok: true; readonly candidate: Candidate }
  | { readonly ok: false; readonly aborted?: true; readonly error?: string };

function OtherFolder({ desktop, picked }: OtherFolderProps) {
  const [kind, setKind] = useState<SourceKind>("desktop-home");
  const browse = async () => {
    const answer = await desktop.call<Picked>("migrationBrowseSource", { kind });
    if (answer.ok) return picked(answer.candidate);
    if (!answer.aborted) throw new Error(answer.error);
  };
  return (
    <Field for="kind" label="Somewhere else" note="Choose the folder that holds its config.toml.">
      <div class="row">
        <Choice id="kind" value={kind} options={KINDS} choose={(value) => setKind(value as SourceKind)} />
        <Button run={browse}>Choose the folder…</Button>
      </div>
    </Field>
  );
}

interface PreviewProps extends Pick<ViewProps, "desktop"> {
  readonly summary: Summary;
  readonly imported: () => void;
}

function Preview({ desktop, summary, imported }: PreviewProps) {
  const [outcome, setOutcome] = useState("");
  const { candidate, previewId, raw, report } = summary;
  const errors = errorsOf(summary);
  const overwrite = replacesData(summary);
  // An item gives either one text or an empty list that `flatMap` removes, so filter and map are
  // one step: source `notes` with the reason `too old` becomes `notes (too old)`.
  const leftOut = (report?.items ?? []).flatMap(({ kind, reason, source, status }) =>
    kind === "data" && status === "skipped" ? [`${source} (${reason})`] : [],
  );
  const run = async () => {
    const result = await desktop.call<ImportResult>("migrationRun", { previewId, overwrite });
    // `LastImport` shows the result above.
    if (result.migrationApplied) return imported();
    // A result with an id that wasn't applied is dismissed at the desktop before its outcome is
    // shown here. One without an id has only its `detail`, if that. An aborted run leaves the
    // outcome text as it was.
    if (result.id) await desktop.call("migrationDismissLastResult");
    if (!result.aborted) setOutcome(result.id ? outcomeOf(result) : (result.detail ?? ""));
  };
  const progress = desktop.latest("onMigrationProgress")?.data as { readonly phase: string } | undefined;
  const isRunning = progress?.phase === "applying";
  // When data is to be replaced, errors don't block the import; otherwise a single one does.
  // Without a report nothing is offered.
  const isPossible = report && (overwrite || errors.length === 0);
  // Sources are cut at slash and backslash, so `C:\old\config.toml` and `/old/config.toml` both
  // show as `config.toml`.
  return (
    <Section title="What an import would do">
      {raw && <p class="error">The desktop could not find out: {raw}.</p>}
      {report && (
        <Facts
          of={{
            From: candidate?.path,
            "Taken over": report.items
              .filter(({ status }) => status === "planned")
              .map(({ source }) => source?.split(/[\\/]/).at(-1))
              .join(", "),
            ...(leftOut.length > 0 && { "Left out": leftOut.join(", ") }),
            "Good to know": report.notes.join(" "),
          }}
        />
      )}
      {overwrite && (
        <p>
          <strong>It takes the place of the data that you have here.</strong> That is kept as a backup.
        </p>
      )}
      {!overwrite &&
        errors.map(({ kind, reason }) => <p key={kind} class="error">{`Not possible: ${reason}.`}</p>)}
      {isPossible && (
        <div class="row">
          <Button look="main" run={run}>
            {overwrite ? "Back up and replace…" : "Import it"}
          </Button>
          <small>Your agent pauses meanwhile.</small>
        </div>
      )}
      <p role="status">{isRunning ? "Importing. This may take a while…" : outcome}</p>
    </Section>
  );
}
