import type { Handlers } from "../bridge/register.ts";

/** The native file operations of the Control UI. None is there yet. */
export function fileHandlers() {
  const refuse = () => {
    throw new Error("File operations are not available in this version.");
  };
  return {
    openArtifact: refuse,
    saveArtifact: refuse,
    saveAttachment: refuse,
    sourceFileAction: refuse,
    workspaceFileAction: refuse,
    chooseLocalFilePaths: refuse,
    chooseAttachments: refuse,
    selectAttachmentFile: refuse,
    importAttachmentSelection: refuse,
    cancelAttachmentSelections: refuse,
    chooseProjectDirectory: refuse,
  } satisfies Partial<Handlers>;
}
