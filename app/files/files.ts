/*
 * Builds the handlers that let a page open, save and attach files, and ties their helpers to the
 * dialogs, the gateway and the application's exit. The helpers are made once per createFiles call
 * and shared by its handlers, so a token from one call can be redeemed in a later one. Attachment
 * saves and imports look the connection up again at their checks, so a gateway that changes midway
 * stops them.
 */
import { realpath } from "node:fs/promises";
import { tmpdir } from "node:os";
import { resolve } from "node:path";
import type { Handlers } from "../bridge/register.ts";
import type { Ground } from "../core/ground.ts";
import type { Platform } from "../platform/platform.ts";
import type { AppWindow } from "../platform/windows.ts";
import { ArtifactFolder } from "./artifact-folder.ts";
import { FileSaves } from "./file-saves.ts";
import { NativeAttachmentWindows } from "./native-attachments.ts";
import { chooseLocalFilePaths, connectionDuring } from "./native-path-picker.ts";
import { ArtifactOpener } from "./open-artifact.ts";
import { type OwnedGateway, ownedGatewayConnection } from "./owned-gateway.ts";
import { projectDirectoryDialogOptions } from "./project-directory-picker.ts";
import { performSourceFileAction, performWorkspaceFileAction } from "./resource-file-actions.ts";

export interface FilesRooms {
  readonly gateway: OwnedGateway;
  currentMainWindow(): AppWindow | null;
}

/** Files between the user's computer and the agent. A page names neither a path to read from nor one to write to. */
export function createFiles(
  { application, clock, leaving }: Ground,
  { dialogs, fileManager }: Platform,
  { currentMainWindow, gateway }: FilesRooms,
) {
  const connection = () => ownedGatewayConnection(gateway);
  const attachments = new NativeAttachmentWindows({ clock, fetch, connection });
  const { platform } = application;
  const folder = new ArtifactFolder(tmpdir());
  const artifacts = new ArtifactOpener({ folder, fileManager, platform });
  leaving.join({ id: "artifacts", erase: () => folder.clear() });
  const saves = new FileSaves();
  // The drain waits for artifact saves only. An attachment still in transfer loses its part file
  // on leaving, and its destination keeps what it had.
  leaving.join({ id: "saves", drain: () => saves.finish(), leave: () => saves.dropParts() });

  const mainWindow = () => {
    const window = currentMainWindow();
    if (!window) throw new Error("Main window unavailable");
    return window;
  };
  // Being async turns a missing main window into a rejected promise instead of a throw at the
  // caller.
  const chooseFiles = async () => dialogs.choosePaths(mainWindow(), { kind: "files" });
  const choosePath = async (suggested: string) => dialogs.chooseSavePath(mainWindow(), { suggested });
  /** Answers our gateway only as long as the page may ask for it. */
  const connectionFor = (call: { isStillTrusted(): boolean }) => () =>
    call.isStillTrusted() ? connection() : null;
  const actions = { fetch, fileManager, platform, realpath };

  const handlers = {
    openArtifact: (_call, request) => artifacts.openArtifactWithDefaultApp(request),
    saveArtifact: (_call, payload) => saves.saveArtifactFile(payload, choosePath),
    saveAttachment: async (call, request) => {
      // Needs a new controller for each save, because saveAttachmentFile aborts it when a transfer
      // ends, even after success.
      const stop = new AbortController();
      const unlisten = call.sender.page.destroyed.listen(() => stop.abort());
      try {
        const deps = { clock, fetch, choosePath, stop, connection: connectionFor(call) };
        // Without the await, the catch would miss a rejection, and the listener would be gone
        // while the transfer still runs.
        return await saves.saveAttachmentFile(request, deps);
      } catch {
        // What went wrong may name paths of this computer.
        throw new Error("Attachment save failed");
      } finally {
        unlisten();
      }
    },
    sourceFileAction: (call, request) =>
      performSourceFileAction(request, { ...actions, connection: connectionFor(call) }),
    workspaceFileAction: async (call, request) => {
      try {
        return await performWorkspaceFileAction(request, { ...actions, connection: connectionFor(call) });
      } catch {
        // The reason could tell a page about files that it may not see.
        throw new Error("Workspace file action failed");
      }
    },

    chooseAttachments: (call, context) =>
      withoutPath(attachments.nativeAttachmentsFor(call).choose(context, chooseFiles)),
    selectAttachmentFile: (call, context, path) =>
      withoutPath(attachments.nativeAttachmentsFor(call).select(context, path)),
    // The first import with a matching context uses the token up, even if it then fails, so a
    // retry needs a new selection.
    importAttachmentSelection: (call, context, token) =>
      withoutPath(attachments.nativeAttachmentsFor(call).import(context, token)),
    cancelAttachmentSelections: (call) => attachments.nativeAttachmentsFor(call).cancel(),

    chooseLocalFilePaths: async (call, request) => {
      // Disposed when this block ends, so the await below keeps it until the user has picked.
      using during = connectionDuring(call, gateway);
      return await chooseLocalFilePaths(request, { connection: during.connection, pick: chooseFiles });
    },
    chooseProjectDirectory: async (_call, request) => {
      const options = projectDirectoryDialogOptions(platform, request);
      // Passes a null window on, where the file dialogs would throw.
      const [path, ...others] = await dialogs.choosePaths(currentMainWindow(), options);
      // Exactly one path counts: a cancelled dialog's empty list and a list of two both give null.
      // A path such as /work/app/../lib comes back as /work/lib.
      return path && others.length === 0 ? { path: resolve(path) } : null;
    },
  } satisfies Partial<Handlers>;
  return { handlers };
}

/** The file system's own message names the path, which no page may learn. */
async function withoutPath<T>(work: Promise<T>): Promise<T> {
  try {
    return await work;
  } catch (error) {
    // Node's file system errors carry a path property, as when lstat finds nothing. Errors thrown
    // here by hand, such as "Select a regular file", have none and reach the page unchanged.
    if (error instanceof Error && "path" in error)
      throw new Error("Selected file is unavailable; select it again");
    throw error;
  }
}
