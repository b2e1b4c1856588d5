import { posix, win32 } from "node:path";

/** Under which name an artifact is opened: its ending decides which program does it. */

const MIME_EXTENSIONS: Readonly<Record<string, string>> = {
  "application/pdf": ".pdf",
  "text/html": ".html",
  "application/xhtml+xml": ".xhtml",
  "text/plain": ".txt",
  "text/markdown": ".md",
  "text/csv": ".csv",
  "application/json": ".json",
  "application/xml": ".xml",
  "text/xml": ".xml",
  "application/zip": ".zip",
  "image/png": ".png",
  "image/jpeg": ".jpg",
  "image/gif": ".gif",
  "image/webp": ".webp",
  "image/svg+xml": ".svg",
};

/** Endings of files that the system runs, or that make it run another, instead of showing them in a program. */
const RUN_BY_SYSTEM: Partial<Record<NodeJS.Platform, string>> = {
  win32:
    "exe com scr pif bat cmd msi msix msc hta js jse vbs vbe wsf wsh cpl lnk url reg jar chm py pyw " +
    "application appref-ms",
  darwin: "terminal command tool fileloc inetloc workflow pkg jar",
};

/** Marks of direction would show "invoice…fdp.exe" as a document. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: no file name may have them.
const FORBIDDEN = /[/\\:*?<>|"\u0000-\u001f\p{Bidi_Control}]+/gu;

/** Dots stay, also the first: something else comes before the name. */
export function safeArtifactFileName(name: unknown, platform: NodeJS.Platform): string {
  const { basename } = platform === "win32" ? win32 : posix;
  return (
    basename(String(name ?? ""))
      .trim()
      .replace(FORBIDDEN, "_") || "artifact"
  );
}

function artifactMimeKey(mime: unknown): string {
  const [type = ""] = String(mime ?? "").split(";");
  return type.trim().toLowerCase();
}

/** The ending that the name still needs; empty when it has one from the list. Any other dot may belong to a version or a date. */
export function artifactExtension(name: string, mime: unknown): string {
  const isComplete = Object.values(MIME_EXTENSIONS).some((ending) => name.toLowerCase().endsWith(ending));
  const key = artifactMimeKey(mime);
  return !isComplete && Object.hasOwn(MIME_EXTENSIONS, key) ? (MIME_EXTENSIONS[key] ?? "") : "";
}

export function isRunBySystem(name: string, platform: NodeJS.Platform): boolean {
  // Windows drops dots and blanks at the end of a name.
  const ending =
    name
      .replace(/[. ]+$/, "")
      .split(".")
      .at(-1) ?? "";
  return RUN_BY_SYSTEM[platform]?.split(" ").includes(ending.toLowerCase()) ?? false;
}
