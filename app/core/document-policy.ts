import { createHash } from "node:crypto";

const hashOf = (text: string) => `'sha256-${createHash("sha256").update(text).digest("base64")}'`;

/**
 * The content policy of a page of ours that comes as one text: it loads nothing, sends nothing, and runs nothing but this
 * style and this script. `more` allows what it needs beyond that.
 */
export function singleDocumentPolicy(style: string, script: string, ...more: readonly string[]): string {
  const own = [`style-src ${hashOf(style)}`, `script-src ${hashOf(script)}`];
  return ["default-src 'none'", "base-uri 'none'", "form-action 'none'", ...own, ...more].join("; ");
}
