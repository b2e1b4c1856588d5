import { messageOf } from "./controls.tsx";
import type { Desktop } from "./desktop.ts";
import type { Gateway } from "./gateway.ts";

/** A file that the user has chosen for a conversation, or has already sent to it. */
export interface Attachment {
  readonly id: number;
  readonly session: string;
  readonly name: string;
  readonly mime: string;
  readonly size: number;
  readonly previewDataUrl?: string;
  /** The desktop's token for a file of this computer, or the file itself when only this page has it. */
  readonly source: string | File;
  /** The name under which the gateway keeps the file; null until it is sent. */
  sha256: string | null;
}

type Chosen = Pick<Attachment, "name" | "mime" | "size" | "previewDataUrl"> & { readonly token: string };
interface Receipt {
  readonly sha256: string;
}

/** The files of all conversations. They stay while the user looks at something else. */
export class Attachments {
  #all: readonly Attachment[] = [];
  #lastId = 0;
  readonly #desktop: Desktop;
  readonly #gateway: Gateway;

  constructor(desktop: Desktop, gateway: Gateway) {
    this.#desktop = desktop;
    this.#gateway = gateway;
  }

  of(session: string): readonly Attachment[] {
    return this.#all.filter((each) => each.session === session);
  }

  async choose(session: string): Promise<void> {
    const chosen = await this.#desktop.call<readonly Chosen[]>("chooseAttachments", this.#context(session));
    for (const { token, ...file } of chosen) this.#add(session, file, token);
  }

  /** Takes files that were dropped or pasted. The desktop knows the path of most of them; the others stay in this page. */
  async take(session: string, files: readonly File[]): Promise<void> {
    await this.#each(files, async (file) => {
      const context = this.#context(session);
      const chosen = await this.#desktop.call<Chosen | null>("selectAttachmentFile", context, file);
      const { name, type, size } = file;
      const mime = type || "application/octet-stream";
      if (chosen) this.#add(session, chosen, chosen.token);
      else this.#add(session, { name, mime, size }, file);
    });
  }

  async send(session: string): Promise<void> {
    const waiting = this.of(session).filter(({ sha256 }) => sha256 === null);
    await this.#each(waiting, async (attachment) => {
      const { source } = attachment;
      // The desktop's token is good for one attempt.
      this.#all = this.#all.filter((each) => each !== attachment);
      const { sha256 } =
        typeof source === "string"
          ? await this.#desktop.call<Receipt>("importAttachmentSelection", this.#context(session), source)
          : await this.#upload(session, attachment, source);
      this.#all = [...this.#all, { ...attachment, sha256 }];
    });
  }

  /** Forgets whatever was not sent yet. */
  async clear(): Promise<void> {
    await this.#desktop.call("cancelAttachmentSelections");
    this.#all = this.#all.filter(({ sha256 }) => sha256 !== null);
    this.#desktop.changed();
  }

  async save({ session: sessionKey, sha256, name }: Attachment): Promise<void> {
    const { gatewayInstanceId } = this.#context(sessionKey);
    await this.#desktop.call("saveAttachment", { gatewayInstanceId, sessionKey, sha256, name });
  }

  #context(sessionKey: string) {
    const gatewayInstanceId = this.#gateway.connection?.instanceId ?? "";
    return { gatewayInstanceId, sessionKey, sessionId: "companion", sessionEpoch: 0 };
  }

  #add(session: string, file: Omit<Chosen, "token">, source: Attachment["source"]): void {
    this.#all = [...this.#all, { ...file, id: ++this.#lastId, session, source, sha256: null }];
    this.#desktop.changed();
  }

  async #upload(session: string, { mime, name }: Attachment, file: File): Promise<Receipt> {
    const body = new FormData();
    body.append("file", new Blob([file], { type: mime }), name);
    body.append("mime", mime);
    const headers = { "x-pellowmarsh-session-key": session };
    const response = await fetch("/api/v1/files/upload", { method: "POST", headers, body });
    if (!response.ok) throw new Error(`The gateway answered ${response.status}.`);
    return (await response.json()) as Receipt;
  }

  /** A file that fails doesn't keep the others back. */
  async #each<T extends { readonly name: string }>(
    files: readonly T[],
    work: (file: T) => Promise<void>,
  ): Promise<void> {
    const failures: string[] = [];
    for (const file of files) {
      await work(file).catch((error) => failures.push(`${file.name}: ${messageOf(error)}`));
      this.#desktop.changed();
    }
    if (failures.length > 0) throw new Error(failures.join(" · "));
  }
}
