import { readFile } from "node:fs/promises";

/** The file's text, or null when there is no file. Any other failure is one. */
export async function readOptionalDesktopText(path: string): Promise<string | null> {
  try {
    return await readFile(path, "utf8");
  } catch (error) {
    if (error instanceof Error && "code" in error && error.code === "ENOENT") return null;
    throw error;
  }
}
