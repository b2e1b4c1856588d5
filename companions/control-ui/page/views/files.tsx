/*
 * Brings together the files of a conversation, the pages and folder of the agent, and the paths
 * the user mentions. FilesView works out the session and the gateway's launch once and hands both
 * to its three sections. Conversation works on `attachments`, AgentFiles asks the gateway for its
 * lists and the desktop to open or save, and Places keeps the chosen paths. A null `instance`
 * disables the buttons that need a running gateway and keeps AgentFiles from asking.
 */
import { useEffect, useState } from "preact/hooks";
import type { Attachment } from "../attachments.ts";
import { Button, Facts, messageOf, Section, useAnswer } from "../controls.tsx";
import type { ViewProps } from "../views.ts";
import "./files.css";

interface FilesProps extends ViewProps {
  readonly session: string;
  /** The gateway's present launch; null when there is none to ask. */
  readonly instance: string | null;
}

/** Everything that the user and the agent hand each other as files. */
export function FilesView(props: ViewProps) {
  const { connection } = props.gateway;
  const own = {
    ...props,
    // Without a name, a conversation is the agent's main one.
    session: props.navigation.session ?? "main",
    instance: connection?.status === "ready" ? connection.instanceId : null,
  };
  return (
    <>
      <Conversation {...own} />
      <AgentFiles {...own} />
      <Places {...own} />
    </>
  );
}

/** Files go in by a dialog, by dropping them anywhere in the window, or from the clipboard. */
function Conversation({ attachments, instance, session }: FilesProps) {
  const [isOver, setOver] = useState(false);
  const [problem, setProblem] = useState("");
  /** Tells of a failure above the list: the button that led to it may have gone by then. */
  const attempt = async (work: Promise<void>) => {
    // Takes the last failure away as soon as something new is tried. Since `attempt` catches the
    // error itself, the button that ran it sees a success.
    setProblem("");
    await work.catch((error) => setProblem(messageOf(error)));
  };
  useEffect(() => {
    const take = (event: Event, data: DataTransfer | null) => {
      setOver(false);
      // Copied right away, because the browser empties the transfer once the event is over.
      const files = [...(data?.files ?? [])];
      // Pasted text has no files and must go its usual way, so the default is only prevented after
      // this check. For dropped files the browser would otherwise open them in place of the page.
      if (files.length === 0) return;
      event.preventDefault();
      void attempt(attachments.take(session, files));
    };
    // One signal belongs to all four listeners, so a single abort removes them when the session
    // changes or the section goes.
    const listeners = new AbortController();
    const on = <K extends keyof WindowEventMap>(name: K, hear: (event: WindowEventMap[K]) => void) =>
      window.addEventListener(name, hear, { signal: listeners.signal });
    on("dragover", (event) => {
      if (!event.dataTransfer?.types.includes("Files")) return;
      // The browser allows a drop only where this event was prevented. Dragged text or links were
      // let go above and keep their usual behaviour.
      event.preventDefault();
      setOver(true);
    });
    // The event also comes when the pointer moves from one element to another. Only without a
    // related target has it left the window.
    on("dragleave", ({ relatedTarget }) => relatedTarget === null && setOver(false));
    on("drop", (event) => take(event, event.dataTransfer));
    on("paste", (event) => take(event, event.clipboardData));
    return () => listeners.abort();
  }, [attachments, session]);

  const all = attachments.of(session);
  // A file without a hash has not been sent. Of three files with one hash among them, two are
  // waiting, and the button says "Send 2 files".
  const waiting = all.filter(({ sha256 }) => sha256 === null).length;
  return (
    <Section title="Conversation">
      <div class="drop" data-over={isOver}>
        <p>Drop files anywhere in this window, paste a picture, or choose what the agent should see.</p>
        <Button disabled={instance === null} run={() => attempt(attachments.choose(session))}>
          Choose files…
        </Button>
      </div>
      {problem && (
        <p class="error" role="alert">
          {problem}
        </p>
      )}
      {all.length > 0 && (
        <ul class="list" aria-label="Files of this conversation">
          {all.map((each) => (
            <li key={each.id}>
              <Described {...each} />
              {each.sha256 === null ? (
                <span class="tag">Not sent yet</span>
              ) : (
                <Button run={() => attempt(attachments.save(each))}>Save…</Button>
              )}
            </li>
          ))}
        </ul>
      )}
      {waiting > 0 && (
        <div class="row">
          <Button look="main" run={() => attempt(attachments.send(session))}>
            {waiting === 1 ? "Send it" : `Send ${waiting} files`}
          </Button>
          <Button run={() => attempt(attachments.clear())}>Don't send</Button>
        </div>
      )}
    </Section>
  );
}

function Described({ name, previewDataUrl, size }: Attachment) {
  // Takes one to four word characters after the last dot: "photo.jpeg" gives "jpeg", while
  // "notes.backup" and "README" give an empty ending. The fallback to an empty array covers a name
  // that doesn't match.
  const [, ending = ""] = /\.(\w{1,4})$/.exec(name) ?? [];
  return (
    <span class="described">
      {previewDataUrl ? <img src={previewDataUrl} alt="" /> : <i aria-hidden="true">{ending}</i>}
      <span>
        {name} <small>{sized(size)}</small>
      </span>
    </span>
  );
}

function sized(bytes: number): string {
  // Counts in steps of a thousand and stops at MB: 1500 bytes have power 1 and become 1.5 kB, and
  // five thousand million stay at power 2 as 5000 MB. Zero is replaced by 1 here, as its logarithm
  // would be minus infinity and pick no unit.
  const power = Math.min(2, Math.floor(Math.log10(bytes || 1) / 3));
  const amount = (bytes / 1000 ** power).toLocaleString(undefined, { maximumFractionDigits: 1 });
  return `${amount} ${["bytes", "kB", "MB"][power]}`;
}

interface Artifact {
  readonly id: string;
  readonly title: string;
  readonly entrypoint: string;
  /**
   * Null when there is no source to show, and then its button is left out.
   */
  readonly document: { readonly id: string } | null;
}

interface WorkspaceFiles {
  /**
   * Comes with the list of files and goes back to the desktop with each action on one of them.
   */
  readonly workspaceBinding: string;
  readonly files: readonly string[];
}

const ARTIFACTS = "/api/companion/artifacts";

/** What the agent has handed over, and what lies in its folder. */
function AgentFiles({ desktop, gateway, instance, session }: FilesProps) {
  const [made, setMade] = useState(0);
  // Asks again when the gateway has a new launch or a page was made, as both are part of the key
  // below. The two requests belong together: if one fails, neither list comes from that round.
  const { value, error } = useAnswer(async () => {
    if (instance === null) return null;
    const [artifacts, workspace] = await Promise.all([
      gateway.ask<readonly Artifact[]>("GET", ARTIFACTS),
      gateway.ask<WorkspaceFiles>("GET", "/api/companion/workspace"),
    ]);
    return { artifacts, ...workspace };
  }, `${instance} ${made}`);
  const { artifacts = [], files = [], workspaceBinding } = value ?? {};
  // Tells the desktop which launch and which conversation an action on a file belongs to.
  const about = { gatewayInstanceId: instance, sessionKey: session };

  const content = async ({ entrypoint, id }: Artifact) => {
    const response = await fetch(`${ARTIFACTS}/${id}/${entrypoint}`);
    // `fetch` doesn't reject for a status such as 404, so without this check the error page would
    // be opened or saved as the artifact.
    if (!response.ok) throw new Error(`The gateway answered ${response.status}.`);
    return response.arrayBuffer();
  };
  const open = async (artifact: Artifact) => {
    const file = { data: await content(artifact), name: artifact.title, mime: "text/html" };
    const answer = await desktop.call<{ ok: boolean; message?: string }>("openArtifact", file);
    // A refusal can also come as an ordinary answer with `ok` false; throwing makes it a failure
    // like any other.
    if (!answer.ok) throw new Error(answer.message);
  };
  const save = async (artifact: Artifact) =>
    desktop.call("saveArtifact", { data: await content(artifact), name: `${artifact.title}.html` });
  // Returns a function for the button to run. Without that second step, the action would happen
  // while the list is being drawn.
  const act = (path: string, action: "open" | "reveal") => () =>
    desktop.call("workspaceFileAction", { ...about, path, workspaceBinding, action });

  return (
    <>
      <Section title="Made by the agent">
        {error && <p class="error">{error}</p>}
        {artifacts.length === 0 && <p class="muted">Nothing yet.</p>}
        <ul class="list" hidden={artifacts.length === 0}>
          {artifacts.map((artifact) => (
            <li key={artifact.id}>
              <span>{artifact.title}</span>
              <Button run={() => open(artifact)}>Open</Button>
              <Button run={() => save(artifact)}>Save…</Button>
              {artifact.document && (
                <Button
                  run={() =>
                    desktop.call("sourceFileAction", {
                      ...about,
                      documentId: artifact.document?.id,
                      action: "reveal",
                    })
                  }
                >
                  Show its source
                </Button>
              )}
            </li>
          ))}
        </ul>
        <div class="row">
          <Button
            disabled={instance === null}
            run={async () => {
              await gateway.ask("POST", ARTIFACTS, {});
              // Reached only if the gateway accepted the request. The new count changes the key
              // above, and the lists are read again.
              setMade((count) => count + 1);
            }}
          >
            Let the agent make a page
          </Button>
        </div>
      </Section>
      <Section title="The agent's folder">
        {files.length === 0 && <p class="muted">It is empty.</p>}
        <ul class="list long" hidden={files.length === 0}>
          {files.map((path) => (
            <li key={path}>
              <code>{path}</code>
              <Button run={act(path, "open")}>Open</Button>
              <Button run={act(path, "reveal")}>Show in folder</Button>
            </li>
          ))}
        </ul>
      </Section>
    </>
  );
}

const PROJECT = "project-folder";

/** Places that the agent may be told of. It gets their paths as text, and no right to read there. */
function Places({ desktop, instance }: FilesProps) {
  // Read from the browser's storage, so the folder outlasts a reload. Null means that none was
  // chosen yet, and the dialog then gets no starting path.
  const [project, setProject] = useState(localStorage.getItem(PROJECT));
  // Kept in memory only. While it is empty, its row is left out of the facts.
  const [paths, setPaths] = useState<readonly string[]>([]);
  const chooseProject = async () => {
    const options = project === null ? {} : { initialPath: project };
    const chosen = await desktop.call<{ path: string } | null>("chooseProjectDirectory", options);
    // Without a chosen folder, both the stored one and the shown one stay as they are.
    if (!chosen) return;
    localStorage.setItem(PROJECT, chosen.path);
    setProject(chosen.path);
  };
  // A new choice replaces the earlier paths instead of adding to them.
  const mention = async () =>
    setPaths(await desktop.call<readonly string[]>("chooseLocalFilePaths", { gatewayInstanceId: instance }));
  return (
    <Section title="Project">
      <Facts
        of={{
          Folder: project,
          ...(paths.length > 0 && { "Mentioned files": paths.map((path) => <div key={path}>{path}</div>) }),
        }}
      />
      <div class="row">
        <Button disabled={instance === null} run={chooseProject}>
          Choose a folder…
        </Button>
        <Button disabled={instance === null} run={mention}>
          Mention files…
        </Button>
      </div>
    </Section>
  );
}
