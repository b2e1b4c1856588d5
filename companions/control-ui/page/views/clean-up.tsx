/*
 * Resets the setup or deletes data through the desktop, each in steps that the user confirms.
 * Reset only asks once more before its call. A Deletion first fetches a listing with a
 * `previewId`, then wants the locations acknowledged and, for the larger deletion, a phrase typed,
 * and sends all of it back with that id to apply. Giving up discards the listing on the desktop
 * too. These calls go through `callDesktop`, which rewords one kind of refusal.
 */
import { useState } from "preact/hooks";
import { Button, messageOf, Section } from "../controls.tsx";
import type { Desktop } from "../desktop.ts";
import type { ViewProps } from "../views.ts";

interface Place {
  readonly kind: string;
  readonly path: string;
  readonly exists: boolean;
}

interface Inventory {
  /** Null when nothing can be deleted now. */
  readonly previewId: string | null;
  /**
   * `stable_code` is shown to the user when there is no `previewId`; `items` are shown when there
   * is one.
   */
  readonly report: { readonly stable_code: string; readonly items: readonly Place[] };
}

/**
 * The inventory is partial because only some answers bring a new listing along, which `apply` then
 * puts in place of the old one.
 */
interface Answer extends Partial<Inventory> {
  readonly ok: boolean;
  readonly aborted?: boolean;
  readonly detail?: string;
}

/**
 * Compared exactly with what was typed, including case and spaces: "delete all" in small letters
 * leaves the button disabled.
 */
const PHRASE = "DELETE ALL PELLOWMARSH DATA";

/**
 * The constant assertion keeps `phrase` as either null or the exact text. Null means that no
 * phrase is asked for, and both the input and the button's condition depend on it.
 */
const DELETIONS = [
  {
    mode: "delete-current-profile",
    title: "Delete the profile",
    about:
      "Conversations, files, settings, keys, the sign-in and the logs go. Backups stay, and the next start begins anew.",
    confirm: "Delete the profile",
    phrase: null,
  },
  {
    mode: "delete-all-user-data",
    title: "Delete everything",
    about: "Nothing stays on this computer but the application itself, not even the backups.",
    confirm: "Delete everything",
    phrase: PHRASE,
  },
] as const;

/** Begins anew, or leaves nothing behind. Nothing here happens before a press on a button that says so. */
export function CleanUpView({ desktop }: ViewProps) {
  return (
    <>
      <Reset desktop={desktop} />
      {DELETIONS.map((deletion) => (
        <Deletion key={deletion.mode} desktop={desktop} {...deletion} />
      ))}
      <Section title="Where it is kept">
        <p>Everything that Pellowmarsh keeps on this computer lies in one folder.</p>
        <div class="row">
          <Button run={() => desktop.call("revealDesktopUserData")}>Show the folder</Button>
        </div>
      </Section>
    </>
  );
}

/** The desktop refuses these calls of this page unless a gateway runs that it has started itself. */
async function callDesktop<T>(desktop: Desktop, operation: string, payload?: object): Promise<T> {
  try {
    // The await is needed here: a promise returned without it would reject outside this try, and
    // the message below would not be replaced.
    return await desktop.call<T>(operation, payload);
  } catch (error) {
    // Recognised by its text alone, as the message carries the only hint used here. Any other
    // error passes on unchanged.
    if (!messageOf(error).includes("Untrusted Desktop")) throw error;
    throw new Error("This works once your agent runs, or from the recovery page.");
  }
}

function Reset({ desktop }: { readonly desktop: Desktop }) {
  const [isAsking, ask] = useState(false);
  const reset = async () => {
    const { ok, detail } = await callDesktop<Answer>(desktop, "resetDesktopSettings");
    // Throwing comes before `ask(false)`, so after a failure both buttons stay and the reset can
    // be tried again.
    if (!ok) throw new Error(`The setup was not reset: ${detail}`);
    ask(false);
  };
  return (
    <Section title="Reset the setup">
      <p>
        Your model service with its keys and all other settings of your agent go. Conversations, files and
        your account stay, and you are asked for a model service again.
      </p>
      <div class="row">
        {isAsking ? (
          <>
            <Button look="main" run={() => ask(false)}>
              Keep everything
            </Button>
            <Button run={reset}>Reset the setup</Button>
          </>
        ) : (
          <Button run={() => ask(true)}>Reset the setup…</Button>
        )}
      </div>
    </Section>
  );
}

type DeletionProps = { readonly desktop: Desktop } & (typeof DELETIONS)[number];

function Deletion({ about, confirm, desktop, mode, phrase, title }: DeletionProps) {
  // Null until a listing was asked for. A listing without a `previewId` shows only its code and
  // the way back; one with an id shows the places, the checkbox and the deleting button.
  const [inventory, show] = useState<Inventory | null>(null);
  const [isReviewed, review] = useState(false);
  const [typed, type] = useState("");
  const [failure, tell] = useState("");
  // Leaves `failure` as it is, because `apply` may close the listing and still has to tell what
  // went wrong.
  const close = () => {
    show(null);
    review(false);
    type("");
  };
  const list = async () => {
    tell("");
    show(await callDesktop<Inventory>(desktop, "inspectDesktopCleanup", { mode }));
  };
  const cancel = async () => {
    // Discarding comes first. If it fails, `close` is not reached and the listing stays on the
    // screen.
    await callDesktop(desktop, "discardDesktopCleanup", { previewId: inventory?.previewId });
    close();
  };
  const apply = async () => {
    tell("");
    // Without a phrase no input is shown, so `confirmation` is then the empty string.
    const request = { previewId: inventory?.previewId, acknowledged: isReviewed, confirmation: typed };
    const {
      aborted,
      detail,
      ok,
      previewId = null,
      report,
    } = await callDesktop<Answer>(desktop, "applyDesktopCleanup", request);
    if (ok) return;
    // The approval is used up. With a new listing the user can go on from here.
    if (report && previewId) show({ previewId, report });
    else close();
    // A new listing has to be looked at again before the button works. The typed phrase stays with
    // it, while `close` clears both.
    review(false);
    // The button that was pressed may have gone, and would take its own message along.
    if (!aborted) tell(`Not everything was deleted: ${detail}`);
  };
  return (
    <Section title={title}>
      <p>{about}</p>
      {inventory === null && (
        <div class="row">
          <Button run={list}>See what would go…</Button>
        </div>
      )}
      {failure && (
        <p class="error" role="alert">
          {failure}
        </p>
      )}
      {inventory?.previewId === null && (
        <p class="error">This can't be deleted now ({inventory.report.stable_code}).</p>
      )}
      {inventory?.previewId && (
        <>
          <Places of={inventory.report.items} />
          <label class="row">
            <input
              type="checkbox"
              checked={isReviewed}
              onInput={({ currentTarget }) => review(currentTarget.checked)}
            />
            I have looked at every location.
          </label>
          {phrase && (
            <label>
              Type <strong>{phrase}</strong>:
              <input
                type="text"
                name="phrase"
                autocomplete="off"
                value={typed}
                onInput={({ currentTarget }) => type(currentTarget.value)}
              />
            </label>
          )}
        </>
      )}
      {inventory && (
        <div class="row">
          <Button look="main" run={cancel}>
            Keep everything
          </Button>
          {inventory.previewId && (
            <Button disabled={!isReviewed || (phrase !== null && typed !== phrase)} run={apply}>
              {confirm}
            </Button>
          )}
        </div>
      )}
    </Section>
  );
}

function Places({ of }: { readonly of: readonly Place[] }) {
  // Places that don't exist are left out, as there is nothing to delete in them.
  return (
    <ul class="list">
      {of
        .filter(({ exists }) => exists)
        .map(({ path }) => (
          <li key={path}>
            <code>{path}</code>
          </li>
        ))}
    </ul>
  );
}
