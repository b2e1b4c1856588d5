/**
 * Names the file and line of the source in printed stacks. Node.js could do that itself, but reads the map of the whole
 * application at each start; here it is read when an error comes from our own code, which a good start never sees.
 */
const { readFileSync } = require("node:fs");
const { SourceMap } = require("node:module");
const { dirname, resolve } = require("node:path");
const { fileURLToPath } = require("node:url");

/** By the address of the bundled file; null for one without a map. */
const maps = new Map();

function mapOf(address) {
  if (!address?.startsWith("file:")) return null;
  if (!maps.has(address)) {
    try {
      maps.set(address, new SourceMap(JSON.parse(readFileSync(`${fileURLToPath(address)}.map`, "utf8"))));
    } catch {
      maps.set(address, null);
    }
  }
  return maps.get(address);
}

function describe(frame) {
  const address = frame.getFileName();
  const [line, column] = [frame.getLineNumber(), frame.getColumnNumber()];
  const { originalSource, originalLine, originalColumn } =
    mapOf(address)?.findEntry(line - 1, column - 1) ?? {};
  if (originalSource === undefined) return String(frame);
  const path = resolve(dirname(fileURLToPath(address)), originalSource);
  return String(frame).replace(
    `${address}:${line}:${column}`,
    `${path}:${originalLine + 1}:${originalColumn + 1}`,
  );
}

/**
 * Whether a library only looks who has called it, as the agent's browser client does at each call. Nothing has gone wrong then,
 * and reading the map would hold up the whole application.
 */
function isLook(error, [top]) {
  return error.message === "" && !top?.getFileName()?.startsWith("file:");
}

Error.prepareStackTrace = (error, frames) => {
  const name = isLook(error, frames) ? String : describe;
  return [String(error), ...frames.map((frame) => `    at ${name(frame)}`)].join("\n");
};
