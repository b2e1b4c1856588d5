import { type Dirent, promises } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, extname, join, resolve, sep } from "node:path";
import { MAX_NAME_BYTES } from "../../app/core/fit-file-name.ts";
import type { ChooserCard, FolderEntry, Listing } from "./small-wire.ts";

export interface Wish {
  readonly wants: ChooserCard["wants"];
  /** The endings of the files to be listed, without their dots; all files when there are none. */
  readonly endings: readonly string[];
}

/** The most entries that are listed. Nobody would look through more. */
const MOST = 300;

/** A typed path may begin with "~", the user's home. A relative path begins there, too. */
const fromHome = (text: string) => resolve(homedir(), text.replace(/^~(?=[\\/]|$)/, homedir()));
const withEnd = (folder: string) => (folder.endsWith(sep) ? folder : folder + sep);

/** A typed path as its folder and the beginning of a name in there. */
export function splitPath(text: string): { readonly folder: string; readonly name: string } {
  const cut = Math.max(text.lastIndexOf("/"), text.lastIndexOf(sep)) + 1;
  return { folder: withEnd(fromHome(text.slice(0, cut))), name: text.slice(cut) };
}

/** Lists the folder of a typed path: only names that begin like the path's last part, unless that is the name of a new file. */
export async function listFolder(text: string, { wants, endings }: Wish): Promise<Listing> {
  const { folder, name: start } = splitPath(text);
  const isWanted = ({ name, isFolder }: FolderEntry) => {
    if (name.startsWith(".") && !start.startsWith(".")) return false;
    if (wants !== "save" && !name.toLowerCase().startsWith(start.toLowerCase())) return false;
    return (
      isFolder ||
      (wants !== "folder" && (endings.length === 0 || endings.includes(extname(name).slice(1).toLowerCase())))
    );
  };
  const found = await promises.readdir(folder, { withFileTypes: true });
  const wanted = (await Promise.all(found.map((entry) => describe(folder, entry)))).filter(isWanted);
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  wanted.sort((one, other) => Number(other.isFolder) - Number(one.isFolder) || compare(one.name, other.name));
  return { folder, entries: wanted.slice(0, MOST), more: Math.max(0, wanted.length - MOST) };
}

export type Choice =
  | { readonly is: "made"; readonly paths: readonly string[] }
  /** A folder, where something in it was wanted. */
  | { readonly is: "folder"; readonly path: string }
  | { readonly is: "missing" | "no folder" | "there already" | "too long"; readonly path: string };

/** What becomes of the paths that the user has chosen. `isPromised` knows where a file will be soon. */
export async function judgeChoice(
  typed: readonly string[],
  { wants, endings }: Wish,
  isPromised: (path: string) => boolean,
): Promise<Choice> {
  const paths = typed.map(fromHome);
  for (const path of paths) {
    const isFolder = await isFolderAt(path);
    if (wants === "save" && !isFolder) return judgePlace(path, endings[0], isPromised);
    if (isFolder === null) return { is: "missing", path };
    if (wants === "folder" && !isFolder) return { is: "no folder", path };
    if (wants !== "folder" && isFolder) return { is: "folder", path: withEnd(path) };
  }
  return { is: "made", paths };
}

async function judgePlace(
  path: string,
  ending: string | undefined,
  isPromised: (path: string) => boolean,
): Promise<Choice> {
  const place = ending && !extname(path) ? `${path}.${ending}` : path;
  const folder = dirname(place);
  if (!(await isFolderAt(folder))) return { is: "missing", path: folder };
  if (Buffer.byteLength(basename(place)) > MAX_NAME_BYTES) return { is: "too long", path: place };
  const isFree = (await isFolderAt(place)) === null && !isPromised(place);
  return isFree ? { is: "made", paths: [place] } : { is: "there already", path: place };
}

/** Null when there is nothing. */
async function isFolderAt(path: string): Promise<boolean | null> {
  try {
    return (await promises.stat(path)).isDirectory();
  } catch {
    return null;
  }
}

async function describe(folder: string, entry: Dirent): Promise<FolderEntry> {
  const { name } = entry;
  const isFolder = entry.isSymbolicLink() ? await isFolderAt(join(folder, name)) : entry.isDirectory();
  return { name, isFolder: isFolder === true };
}
