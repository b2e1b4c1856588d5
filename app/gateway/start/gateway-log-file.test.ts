/*
 * Offers the log far more than it may hold within one turn, then reads the file back for its size,
 * its one gap line and its last text.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { GatewayLogFile } from "./gateway-log-file.ts";

it("keeps little in memory of what the disk is too slow for, and says what is missing", async () => {
  const directory = mkdtempSync(join(tmpdir(), "gateway-log-"));
  const path = join(directory, "gateway.log");
  try {
    const log = new GatewayLogFile(path);
    // Nothing reaches the disk within one turn.
    const chunk = Buffer.alloc(64 * 1024, ".");
    // That is 62.5 MiB. The first 129 chunks are taken; the 130th write finds more than 8 MiB
    // waiting and becomes the gap line, and the rest are dropped.
    for (let count = 0; count < 1000; count += 1) log.write(chunk);
    log.close("\nThe end.\n");
    log.close();
    await vi.waitFor(() => expect(readFileSync(path, "utf8")).toMatch(/\nThe end\.\n$/));
    const text = readFileSync(path, "utf8");
    expect(text.length).toBeLessThan(9 * 1024 * 1024);
    expect(text.match(/\[desktop\] output is missing here/g)).toHaveLength(1);
  } finally {
    rmSync(directory, { recursive: true });
  }
});
