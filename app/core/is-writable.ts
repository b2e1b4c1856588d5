import { accessSync, constants } from "node:fs";

/** Whether the path is there and this user may write to it. */
export function isWritable(path: string): boolean {
  try {
    accessSync(path, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
