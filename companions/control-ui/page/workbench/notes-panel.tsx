/*
 * Shows the notes of one tab and the button that starts or ends picking. Everything drawn here is
 * read from the shared `Notes`, and every press or keystroke goes back to it, so these components
 * keep no state of their own. A draft gets a field here only when `isDraftHere` says that the
 * desktop's editor is not in use.
 */
import { Button } from "../controls.tsx";
import { IconButton } from "./icon.tsx";
import type { Notes } from "./notes.ts";
import type { Tab } from "./tab.ts";

interface Props {
  readonly notes: Notes;
  readonly tab: Tab;
}

/** Switches between using the page and pointing at something in it. */
export function NoteButton({ notes, tab }: Props) {
  const isPicking = notes.pickingIn === tab.id;
  // Picking is asked of the tab's surface by the tab's id, so an empty tab or one whose surface is
  // not there has nothing to point at. Artifacts are left out as well.
  const isPage = tab.surface === "there" && !tab.isEmpty && tab.content.kind !== "artifact";
  return (
    <IconButton
      icon="note"
      label="Write about something on this page"
      pressed={isPicking}
      disabled={!isPage}
      run={({ detail }) => detail < 2 && void notes.pick(tab, !isPicking)}
    />
  );
}

/** What the user has written about the tab's pages, beside them: nothing of this page can lie over them. */
export function NotesPanel({ notes, tab }: Props) {
  const own = notes.of(tab);
  const { draft, isDraftHere, pickingIn } = notes;
  // False when the problem belongs to another tab. An empty text counts as no problem too, and
  // does not keep the panel open.
  const problem = notes.problem?.tabId === tab.id && notes.problem.text;
  // Also true while the desktop's editor holds the draft: the panel then stays open without field
  // or hint.
  const isWriting = draft?.tabId === tab.id;
  if (own.length === 0 && !isWriting && pickingIn !== tab.id && !problem) return null;
  return (
    <aside class="notes" aria-label="Notes">
      <h2>Notes</h2>
      {problem && <p role="status">{problem}</p>}
      {isWriting && isDraftHere && <DraftField notes={notes} />}
      {pickingIn === tab.id && !isWriting && (
        <p class="muted">Click on what you want to write about. Escape ends this.</p>
      )}
      <ol>
        {own.map((note) => (
          <li key={note.id}>
            <Button title="Show it on the page" run={() => notes.find(note)}>
              <small>{note.selection.selectionText.trim() || note.selection.tagName}</small>
              <span>{note.body}</span>
            </Button>
            <IconButton
              icon="close"
              label="Remove this note"
              // The second press of a double click finds the next note there.
              run={({ detail }) => detail < 2 && notes.remove(note)}
            />
          </li>
        ))}
      </ol>
    </aside>
  );
}

/** For when the desktop cannot show its editor beside the element. */
function DraftField({ notes }: Pick<Props, "notes">) {
  return (
    <>
      <textarea
        id="note"
        rows={5}
        aria-label="Your note"
        value={notes.draft?.body}
        onInput={({ currentTarget }) => notes.write(currentTarget.value)}
        onKeyDown={(event) => {
          // While an input method composes, Enter and Escape belong to it: Enter may only confirm
          // a word, and must not save half a note.
          if (event.isComposing) return;
          if (event.key === "Escape") void notes.giveUp();
          else if (event.key === "Enter" && !event.shiftKey) void notes.save();
          else return;
          // Keeps Enter from adding a line break as well. Shift+Enter has returned before this and
          // still makes one. Enter on a blank draft does nothing, as `save` ignores it.
          event.preventDefault();
        }}
      />
      <div class="row">
        <Button run={() => notes.giveUp()}>Cancel</Button>
        <Button look="main" disabled={!notes.draft?.body.trim()} run={() => notes.save()}>
          Save
        </Button>
      </div>
    </>
  );
}
