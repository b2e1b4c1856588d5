import type { ComponentChildren } from "preact";
import { Button } from "../controls.tsx";
import { IconButton } from "./icon.tsx";
import type { Question } from "./surface-events.ts";
import type { Tab } from "./tab.ts";
import type { Workbench } from "./workbench.ts";

interface Props {
  readonly workbench: Workbench;
  readonly tab: Tab;
}

/** What a page asks, tells or has not got. Each has a row of its own above the page, which moves down for it. */
export function Bars({ workbench, tab }: Props) {
  const { notice, page, questions, search } = tab;
  return (
    <>
      {search && <FindBar workbench={workbench} tab={tab} />}
      {questions.map((question) => (
        <QuestionBar key={question.requestId} workbench={workbench} tab={tab} question={question} />
      ))}
      {page.pageState === "unresponsive" && (
        <Bar mood="wait">
          <p role="alert">This page does not answer. It may come back by itself.</p>
          <Button run={() => workbench.close(tab)}>Close it</Button>
        </Bar>
      )}
      {notice && (
        <Bar>
          <p role="status">{notice.text}</p>
          {notice.address && (
            <Button run={() => workbench.go(workbench.openTab(), notice.address ?? "")}>Open it</Button>
          )}
          <IconButton icon="close" label="Dismiss" run={() => workbench.dismissNotice(tab)} />
        </Bar>
      )}
    </>
  );
}

function Bar({ mood, children }: { readonly mood?: "ask" | "wait"; readonly children: ComponentChildren }) {
  return (
    <div class="bar" data-mood={mood}>
      {children}
    </div>
  );
}

function FindBar({ workbench, tab }: Props) {
  const { current = 0, matches, query = "" } = tab.search ?? {};
  const count =
    query === "" || matches === undefined ? "" : matches === 0 ? "Not found" : `${current} of ${matches}`;
  return (
    <Bar>
      <form
        class="row"
        onSubmit={(event) => {
          event.preventDefault();
          workbench.findNext(tab, true);
        }}
      >
        <input
          id="find"
          type="text"
          autocomplete="off"
          placeholder="Find in page"
          aria-label="Find in page"
          value={query}
          onInput={({ currentTarget }) => workbench.search(tab, currentTarget.value)}
          onKeyDown={(event) => {
            if (event.key === "Enter" && event.shiftKey) {
              event.preventDefault();
              workbench.findNext(tab, false);
            } else if (event.key === "Escape") workbench.endSearch(tab);
          }}
        />
        <output class={matches === 0 ? "error" : "muted"}>{count}</output>
      </form>
      <IconButton icon="up" label="Previous" disabled={!matches} run={() => workbench.findNext(tab, false)} />
      <IconButton icon="down" label="Next" disabled={!matches} run={() => workbench.findNext(tab, true)} />
      <IconButton icon="close" label="End the search" run={() => workbench.endSearch(tab)} />
    </Bar>
  );
}

const WISHES: Readonly<Record<string, string>> = {
  camera: "use your camera",
  microphone: "use your microphone",
  "camera-and-microphone": "use your camera and microphone",
  media: "use your camera or microphone",
  geolocation: "know where you are",
  "clipboard-read": "read what you have copied",
  "clipboard-sanitized-write": "copy something for you to paste",
  "display-capture": "see your screen",
};

function QuestionBar({ workbench, tab, question }: Props & { readonly question: Question }) {
  const { permission, requestingOrigin } = question;
  const answer = (allow: boolean) => () => workbench.answer(tab, question, allow);
  return (
    <Bar mood="ask">
      <p role="alert">
        <strong>{requestingOrigin}</strong> wants to {WISHES[permission] ?? permission}.
      </p>
      <Button run={answer(false)}>Don't allow</Button>
      <Button look="main" run={answer(true)}>
        Allow
      </Button>
    </Bar>
  );
}
