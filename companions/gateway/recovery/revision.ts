/** Counts the changes of a profile, so that a command prepared against an older state can be refused. */
import { makePrivateDirectory, readOptional, replaceFile } from "../../common/files.ts";
import type { Profile } from "../profile.ts";

export function readRevision(profile: Profile): number {
  const revision = Number(readOptional(profile.revision)?.toString("utf8").trim() || 0);
  return Number.isSafeInteger(revision) && revision >= 0 ? revision : 0;
}

export function raiseRevision(profile: Profile, to = readRevision(profile) + 1): void {
  makePrivateDirectory(profile.state);
  replaceFile(profile.revision, `${to}\n`);
}
