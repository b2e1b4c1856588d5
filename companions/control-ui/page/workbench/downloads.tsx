import { Button } from "../controls.tsx";
import { IconButton } from "./icon.tsx";
import type { Download } from "./surface-events.ts";
import type { Tab } from "./tab.ts";
import type { Workbench } from "./workbench.ts";

/** The files that pages of any tab have given, and how far they are. */
export function Downloads({ workbench }: { readonly workbench: Workbench }) {
  const all = workbench.tabs.flatMap((tab) => tab.downloads.map((download) => ({ tab, download })));
  if (all.length === 0) return null;
  return (
    <ul class="downloads" aria-label="Downloads">
      {all.map((one) => (
        <Item key={one.download.downloadId} workbench={workbench} {...one} />
      ))}
    </ul>
  );
}

interface ItemProps {
  readonly workbench: Workbench;
  readonly tab: Tab;
  readonly download: Download;
}

function Item({ workbench, tab, download }: ItemProps) {
  const { downloadId, downloadName, downloadState, receivedBytes, totalBytes } = download;
  const isOnItsWay = downloadState === "progressing";
  const size = totalBytes ? `${sizeOf(receivedBytes)} of ${sizeOf(totalBytes)}` : sizeOf(receivedBytes);
  const words = { progressing: size, completed: "Saved", cancelled: "Called off", interrupted: "Broke off" };
  return (
    <li>
      <span title={downloadName}>{downloadName}</span>
      {isOnItsWay && (
        <progress aria-label={downloadName} {...(totalBytes && { max: totalBytes, value: receivedBytes })} />
      )}
      <small>{words[downloadState]}</small>
      {downloadState === "completed" && tab.surface === "there" && (
        <Button run={() => workbench.openDownload(tab, download)}>Open</Button>
      )}
      <IconButton
        icon="close"
        label={isOnItsWay ? "Hide until it has ended" : "Dismiss"}
        run={() => workbench.forgetDownload(tab, downloadId)}
      />
    </li>
  );
}

function sizeOf(bytes: number): string {
  return bytes < 1_000_000 ? `${Math.ceil(bytes / 1_000)} kB` : `${(bytes / 1_000_000).toFixed(1)} MB`;
}
