import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { OnboardingPageData } from "./page-data.ts";
import { PAGE_DATA_ID } from "./page-data.ts";

const hashOf = (text: string) => `'sha256-${createHash("sha256").update(text).digest("base64")}'`;

/**
 * The whole set-up page as one text: its style, its script and its data. It can load nothing and run nothing else. Fails
 * when a part of the installation is missing.
 */
export async function onboardingHtml(pagesDir: string, data: OnboardingPageData): Promise<string> {
  const read = (name: string) => readFile(join(pagesDir, name), "utf8");
  const [script, style] = await Promise.all([read("onboarding.js"), read("onboarding.css")]);
  const policy = [
    "default-src 'none'",
    `script-src ${hashOf(script)}`,
    `style-src ${hashOf(style)}`,
    "img-src data:",
    "base-uri 'none'",
    "form-action 'none'",
  ];
  // The script sets the title, and renders before the first frame.
  return `<!doctype html>
<html lang="${data.locale}">
<head>
<meta charset="utf-8">
<meta http-equiv="content-security-policy" content="${policy.join("; ")}">
<meta name="color-scheme" content="light dark">
<style>${style}</style>
</head>
<body>
<script type="application/json" id="${PAGE_DATA_ID}">${inlineScriptJson(data)}</script>
<script>${script}</script>
</body>
</html>`;
}

/** JSON that can stand inside a script element, whatever its texts hold. */
export function inlineScriptJson(value: unknown): string {
  return (JSON.stringify(value) ?? "null").replace(
    /[<\u2028\u2029]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
}
