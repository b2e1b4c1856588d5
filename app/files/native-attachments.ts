/**
 * Lets pages attach files of this computer without ever giving them a path. A chosen file gets a token, good for one
 * import, and reaches the gateway only as it was when the user chose it.
 */
import { randomUUID } from "node:crypto";
import { lstat, realpath } from "node:fs/promises";
import { basename, isAbsolute } from "node:path";
import type { Call } from "../bridge/register.ts";
import type { Clock } from "../core/clock.ts";
import { type ChosenFile, importByPath, receiptOf, upload, wantsUpload } from "./attachment-import.ts";
import { assertSize, isImage, mimeFor } from "./attachment-types.ts";
import {
  bounded,
  type NativeAttachmentContext,
  type NativeAttachmentImportReceipt,
  type NativeAttachmentMetadata,
} from "./file-requests.ts";
import { isLoopback, isSameConnection, type OwnedGatewayConnection } from "./owned-gateway.ts";
import { identity, readSelectedFile } from "./read-selected-file.ts";

const SELECTION_TTL_MS = 120_000;
const MAX_SELECTIONS = 40;
const MAX_FILES_PER_PICK = 16;
const MAX_PATH_LENGTH = 32_768;
const EXPIRED = "Attachment selection expired; select the file again";

/** What must not change between the first step and the last. */
interface Pin {
  readonly connection: OwnedGatewayConnection;
  readonly generation: number;
}

interface NativeAttachmentSelection extends ChosenFile {
  readonly context: NativeAttachmentContext;
  readonly pin: Pin;
  readonly previewDataUrl?: string;
}

export interface NativeAttachmentDeps {
  readonly clock: Pick<Clock, "wall">;
  readonly fetch: typeof fetch;
  /** The id of the page that these selections belong to. */
  readonly senderId: number;
  /** Null when the page may attach nothing now. */
  connection(): OwnedGatewayConnection | null;
}

/** What one page has chosen and not imported yet. */
class NativeAttachmentSelections {
  readonly #deps: NativeAttachmentDeps;
  readonly #selections = new Map<string, NativeAttachmentSelection>();
  /** Rises with every cancel. A file that is still being read then comes too late. */
  #generation = 0;

  constructor(deps: NativeAttachmentDeps) {
    this.#deps = deps;
  }

  cancel(): void {
    this.#generation += 1;
    this.#selections.clear();
  }

  /** Gives all that the user chooses at once, or none of it. */
  async choose(
    context: NativeAttachmentContext,
    pick: () => Promise<readonly string[]>,
  ): Promise<readonly NativeAttachmentMetadata[]> {
    const pin = this.#pin(context);
    const paths = await pick();
    this.#assertCurrent(context, pin);
    if (paths.length > MAX_FILES_PER_PICK) throw new Error("Select at most 16 attachments");
    const chosen: NativeAttachmentMetadata[] = [];
    try {
      for (const path of paths) {
        chosen.push(await this.select(context, path));
        this.#assertCurrent(context, pin);
      }
    } catch (error) {
      // The page never learns these tokens, so they would only fill up its places.
      for (const { token } of chosen) this.#selections.delete(token);
      throw error;
    }
    return chosen;
  }

  async select(context: NativeAttachmentContext, selected: unknown): Promise<NativeAttachmentMetadata> {
    const pin = this.#pin(context);
    if (!bounded(selected, MAX_PATH_LENGTH) || !isAbsolute(selected))
      throw new Error("Invalid selected file");
    const read = async () => {
      const status = await lstat(selected, { bigint: true });
      if (!status.isFile()) throw new Error("Select a regular file");
      const path = await realpath(selected);
      this.#assertCurrent(context, pin);
      return { path, ...(await readSelectedFile(path, identity(status))) };
    };
    // When the file is only in the cloud, the first read fetches it, and that changes the file.
    const { bytes, path, ...file } = await read().catch(read);
    // Nothing waits from here on: no cancel may fall between this and the token.
    this.#assertCurrent(context, pin);

    const name = basename(path);
    const mime = mimeFor(name, bytes);
    assertSize(bytes.length, mime);
    const now = this.#deps.clock.wall();
    for (const [token, { expiresAt }] of this.#selections) {
      if (expiresAt <= now) this.#selections.delete(token);
    }
    if (this.#selections.size >= MAX_SELECTIONS) throw new Error("Too many pending attachment selections");
    const token = randomUUID();
    const preview = isImage(mime) && { previewDataUrl: `data:${mime};base64,${bytes.toString("base64")}` };
    const expiresAt = now + SELECTION_TTL_MS;
    this.#selections.set(token, { ...file, token, path, name, mime, expiresAt, context, pin, ...preview });
    return { token, name, mime, size: bytes.length, ...preview };
  }

  async import(context: NativeAttachmentContext, token: unknown): Promise<NativeAttachmentImportReceipt> {
    if (!bounded(token)) throw new Error("Invalid attachment selection");
    const selection = this.#selections.get(token);
    if (!selection || !isSameContext(selection.context, context)) {
      throw new Error("Attachment was not selected for this session");
    }
    this.#selections.delete(token);
    const { clock, fetch, senderId } = this.#deps;
    if (selection.expiresAt <= clock.wall()) throw new Error(EXPIRED);
    const assertCurrent = () => this.#assertCurrent(context, selection.pin);
    assertCurrent();
    const { bytes, sha256 } = await readSelectedFile(selection.path, selection.identity);
    assertCurrent();
    if (sha256 !== selection.sha256) throw new Error("Selected file contents changed; select it again");

    const target = { connection: selection.pin.connection, context, senderId, fetch, assertCurrent };
    const reply = await importByPath(target, selection);
    const answer = wantsUpload(reply) ? await upload(target, selection, bytes) : reply;
    const { previewDataUrl } = selection;
    return { ...receiptOf(answer, selection), ...(previewDataUrl !== undefined && { previewDataUrl }) };
  }

  #pin(context: NativeAttachmentContext): Pin {
    return { connection: this.#current(context), generation: this.#generation };
  }

  #current({ gatewayInstanceId }: NativeAttachmentContext): OwnedGatewayConnection {
    const connection = this.#deps.connection();
    if (connection?.instanceId !== gatewayInstanceId) {
      throw new Error("Attachment Gateway changed or is unavailable");
    }
    if (!isLoopback(connection)) throw new Error("Invalid owned attachment Gateway");
    return connection;
  }

  #assertCurrent(context: NativeAttachmentContext, { connection, generation }: Pin): void {
    const current = this.#current(context);
    const isSame = isSameConnection(connection, current, ["profile", "url", "nonce", "authToken"]);
    if (generation !== this.#generation || !isSame) throw new Error(EXPIRED);
  }
}

function isSameContext(one: NativeAttachmentContext, other: NativeAttachmentContext): boolean {
  return (
    one.sessionKey === other.sessionKey &&
    one.gatewayInstanceId === other.gatewayInstanceId &&
    one.sessionId === other.sessionId &&
    one.sessionEpoch === other.sessionEpoch
  );
}

interface AttachmentWindow {
  /** Tells whether its page may still ask: by now, the page may show something else. */
  latest: Call;
  readonly selections: NativeAttachmentSelections;
}

/** The selections of every page that has attached something. They end with the document that made them. */
export class NativeAttachmentWindows {
  readonly #windows = new Map<number, AttachmentWindow>();
  readonly #deps: Omit<NativeAttachmentDeps, "senderId">;

  constructor(deps: Omit<NativeAttachmentDeps, "senderId">) {
    this.#deps = deps;
  }

  nativeAttachmentsFor(call: Call): NativeAttachmentSelections {
    const { page } = call.sender;
    const known = this.#windows.get(page.id);
    if (known) {
      known.latest = call;
      return known.selections;
    }
    const selections = new NativeAttachmentSelections({
      ...this.#deps,
      senderId: page.id,
      connection: () =>
        this.#windows.get(page.id)?.latest.isStillTrusted() ? this.#deps.connection() : null,
    });
    this.#windows.set(page.id, { latest: call, selections });
    page.navigationStarted.listen(({ isTopFrame, sameDocument }) => {
      if (isTopFrame && !sameDocument) selections.cancel();
    });
    page.destroyed.listen(() => {
      selections.cancel();
      this.#windows.delete(page.id);
    });
    return selections;
  }
}
