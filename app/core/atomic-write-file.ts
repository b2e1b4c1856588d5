import { randomUUID } from "node:crypto";
import { open, rename, rm } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";

const FIRST_WAIT_MS = 20;
const LONGEST_WAIT_MS = 640;

/**
 * Replaces a file whole: readers find the old text or the new one, also after a power cut. The temporary file goes when the
 * write fails.
 */
export async function atomicWriteFile(path: string, data: string | Uint8Array, mode: number): Promise<void> {
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    const file = await open(temporary, "wx", mode);
    try {
      await file.writeFile(data);
      // A disk may otherwise keep the new name before the new text.
      await file.sync();
    } finally {
      await file.close();
    }
    await replaceFile(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * Gives a finished file the name of another one, which it replaces. On Windows nobody can do that while a virus scanner or a
 * backup looks into either. They are quick.
 */
export async function replaceFile(temporary: string, path: string): Promise<void> {
  for (let wait = FIRST_WAIT_MS; ; wait *= 2) {
    try {
      return await rename(temporary, path);
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (!["EACCES", "EBUSY", "EPERM"].includes(code ?? "") || wait > LONGEST_WAIT_MS) throw error;
    }
    await sleep(wait);
  }
}
