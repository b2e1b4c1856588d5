import type { ComponentChildren, TargetedEvent } from "preact";
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { Button } from "../controls.tsx";
import { addressFrom } from "./address.ts";
import { IconButton } from "./icon.tsx";
import { NoteButton } from "./notes-panel.tsx";
import type { Tab } from "./tab.ts";
import type { Workbench } from "./workbench.ts";

interface Props {
  readonly workbench: Workbench;
  readonly tab: Tab;
}

export function Toolbar({ workbench, tab, children }: Props & { readonly children: ComponentChildren }) {
  const { content, isLoading, page } = tab;
  const act = (action: string) => () => void workbench.act(tab, action);
  // These two stand in one place, where the second press of a double click finds the other one.
  const stop = ({ detail }: MouseEvent) => detail < 2 && void workbench.stop(tab);
  const reload = ({ detail }: MouseEvent) => detail < 2 && void workbench.reload(tab);
  return (
    <div class="toolbar">
      <IconButton icon="back" label="Back" disabled={!page.canGoBack} run={act("back")} />
      <IconButton icon="forward" label="Forward" disabled={!page.canGoForward} run={act("forward")} />
      {isLoading ? (
        <IconButton icon="close" label="Stop" run={stop} />
      ) : (
        <IconButton icon="reload" label="Reload" disabled={tab.isEmpty} run={reload} />
      )}
      {content.kind === "web" ? (
        <>
          <Address key={tab.id} workbench={workbench} tab={tab} />
          <Zoom workbench={workbench} tab={tab} />
        </>
      ) : (
        <Whence tab={tab} />
      )}
      <NoteButton notes={workbench.notes} tab={tab} />
      {children}
    </div>
  );
}

const LIVE = "Live until you work in it. Closing deletes what you entered.";
const ENDED = "No longer live. Leaving or reloading this page deletes what you entered.";

/** Stands in the place of an address that would mean nothing to the user. */
function Whence({ tab: { content, page } }: Pick<Props, "tab">) {
  if (content.kind !== "preview") return <p class="whence">An artifact, kept in memory</p>;
  const { preview } = content;
  // A preview may lead to other places.
  const isAway = page.url !== "" && !preview.has(page.url);
  return (
    <p class="whence">
      {isAway ? page.url : preview.hasEnded ? ENDED : LIVE}
      {preview.isOffline && <span class="tag">offline</span>}
      {!isAway && <Button run={() => preview.workOnIt()}>Change a file</Button>}
    </p>
  );
}

const ZOOM_STEP = 1.2;

function Zoom({ workbench, tab }: Props) {
  const zoomTo = (factor: number) => () =>
    void workbench.act(tab, "zoom", { zoomFactor: Math.min(3, Math.max(0.5, factor)) });
  const disabled = tab.surface !== "there" || tab.isEmpty;
  return (
    <div class="zoom">
      <IconButton icon="less" label="Smaller" disabled={disabled} run={zoomTo(tab.zoom / ZOOM_STEP)} />
      <button
        type="button"
        class="plain"
        title="Back to the usual size"
        aria-disabled={disabled}
        onClick={disabled ? undefined : zoomTo(1)}
      >
        {Math.round(tab.zoom * 100)}%
      </button>
      <IconButton icon="add" label="Larger" disabled={disabled} run={zoomTo(tab.zoom * ZOOM_STEP)} />
    </div>
  );
}

function Address({ workbench, tab }: Props) {
  const [isWrong, setWrong] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  // The address may change while the user is about to type another one.
  useLayoutEffect(() => {
    if (document.activeElement === field.current && tab.typed === null) field.current?.select();
  }, [tab.address]);
  const type = (text: string | null) => {
    setWrong(false);
    workbench.type(tab, text);
  };
  const submit = (event: TargetedEvent<HTMLFormElement>) => {
    event.preventDefault();
    const address = addressFrom(tab.typed ?? tab.address);
    if (!address) return setWrong(true);
    // Without the focus, the next click in the field selects the whole address again.
    event.currentTarget.querySelector("input")?.blur();
    void workbench.go(tab, address);
  };
  return (
    <form onSubmit={submit}>
      <input
        ref={field}
        id="address"
        type="text"
        inputMode="url"
        autocomplete="off"
        spellcheck={false}
        aria-label="Address"
        aria-invalid={isWrong}
        placeholder="Type an address"
        value={tab.typed ?? tab.address}
        onInput={({ currentTarget }) => type(currentTarget.value)}
        onMouseDown={(event) => {
          // The first click selects the whole address, as the user most likely wants to type another one.
          if (document.activeElement === event.currentTarget) return;
          event.preventDefault();
          event.currentTarget.focus();
          event.currentTarget.select();
        }}
        onKeyDown={(event) => {
          if (event.key !== "Escape") return;
          type(null);
          event.currentTarget.select();
        }}
      />
      {isWrong && (
        <span class="error" role="alert">
          That is no address.
        </span>
      )}
    </form>
  );
}
