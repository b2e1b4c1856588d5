/*
 * Shows the operations and events of `rooms`, narrowed by one search text, with a way to call an
 * operation and to read an event's latest data. BridgeView owns the search text; RoomSection
 * filters by it and builds an Operation or Event for each match. An Operation keeps its argument
 * text and answer to itself, while an Event reads its data from `desktop` as it renders.
 */
import { useState } from "preact/hooks";
import { Button, messageOf, printed } from "../controls.tsx";
import type { Desktop } from "../desktop.ts";
import { differences, type Room, rooms } from "../operations.ts";
import type { ViewProps } from "../views.ts";
import "./bridge.css";

/** Calls any operation with arguments that can be changed, and shows what it answers and what each event brought last. */
export function BridgeView({ desktop }: ViewProps) {
  const [wanted, want] = useState("");
  return (
    <>
      <Differences offered={Object.keys(desktop.bridge)} />
      <input
        type="search"
        placeholder="Find an operation or event"
        aria-label="Find an operation or event"
        value={wanted}
        onInput={({ currentTarget }) => want(currentTarget.value)}
      />
      {rooms.map((room) => (
        <RoomSection key={room.name} room={room} desktop={desktop} wanted={wanted.trim().toLowerCase()} />
      ))}
    </>
  );
}

function Differences({ offered }: { readonly offered: readonly string[] }) {
  const { missing, unknown } = differences(offered);
  if (missing.length + unknown.length === 0) return null;
  return (
    <section class="trouble" id="differences">
      <h2>Page and desktop differ</h2>
      <p>Only this page knows: {missing.join(", ") || "–"}</p>
      <p>Only the desktop has: {unknown.join(", ") || "–"}</p>
    </section>
  );
}

interface RoomProps {
  readonly room: Room;
  readonly desktop: Desktop;
  /**
   * Already trimmed and in lower case. RoomSection lowers only the texts it searches, so a capital
   * letter in here would match nothing.
   */
  readonly wanted: string;
}

function RoomSection({ room, desktop, wanted }: RoomProps) {
  const { name, about, operations, events = {} } = room;
  // The room's own name is among the texts, so searching for it shows the whole room. An empty
  // search is contained in any text and lets everything through.
  const isWanted = (...texts: readonly string[]) =>
    [name, ...texts].some((text) => text.toLowerCase().includes(wanted));
  // The `name` in here is the operation's; `isWanted` was built outside and still sees the room's.
  const shownOperations = Object.entries(operations).filter(([name, [does]]) => isWanted(name, does));
  const shownEvents = Object.entries(events).filter(([name, comes]) => isWanted(name, comes));
  if (shownOperations.length + shownEvents.length === 0) return null;
  return (
    <section class="room" aria-label={name}>
      <header>
        <h2>{name}</h2>
        <p class="muted">{about}</p>
      </header>
      <div>
        {shownOperations.map(([name, [does, ...example]]) => (
          <Operation key={name} name={name} does={does} example={example} desktop={desktop} />
        ))}
        {shownEvents.map(([name, comes]) => (
          <Event key={name} name={name} comes={comes} desktop={desktop} />
        ))}
      </div>
    </section>
  );
}

interface OperationProps {
  readonly name: string;
  readonly does: string;
  readonly example: readonly unknown[];
  readonly desktop: Desktop;
}

function Operation({ name, does, example, desktop }: OperationProps) {
  // Holds a JSON array with one entry per argument. An empty example gives "[]" and no text area,
  // so the call goes out without arguments; ["a"] gives three lines and therefore three rows.
  const [text, setText] = useState(() => JSON.stringify(example, null, 2));
  const [answer, setAnswer] = useState<{ readonly text: string; readonly isError?: true }>();
  const call = async () => {
    try {
      // Parsing stands inside the try, so text that is not valid JSON ends up as an error answer
      // just like a refused call. The parsed array is spread into separate arguments.
      const value = await desktop.call(name, ...JSON.parse(text));
      setAnswer({ text: value === undefined ? "(no value)" : printed(value, 2) });
    } catch (error) {
      setAnswer({ text: messageOf(error), isError: true });
    }
  };
  return (
    <details>
      <summary>
        <code>{name}</code> <span>{does}</span>
      </summary>
      {example.length > 0 && (
        <textarea
          rows={Math.min(text.split("\n").length, 12)}
          spellcheck={false}
          aria-label={`Arguments of ${name}`}
          value={text}
          onInput={({ currentTarget }) => setText(currentTarget.value)}
        />
      )}
      <Button data-op={name} run={call}>
        Call
      </Button>
      {answer && (
        <pre data-answer={name} class={answer.isError && "error"} role="status">
          {answer.text}
        </pre>
      )}
    </details>
  );
}

interface EventProps {
  readonly name: string;
  readonly comes: string;
  readonly desktop: Desktop;
}

function Event({ name, comes, desktop }: EventProps) {
  const latest = desktop.latest(name);
  return (
    <details data-event={name}>
      <summary>
        <code>{name}</code> <span>{comes}</span>
        <span class="tag">{latest ? `last at ${latest.at.toLocaleTimeString()}` : "not heard yet"}</span>
      </summary>
      <pre>
        {latest ? printed(latest.data, 2) || "(no value)" : "It has not come since this page was opened."}
      </pre>
    </details>
  );
}
