import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { singleDocumentPolicy } from "../core/document-policy.ts";
import { DESKTOP_LOCALE_LABELS, DESKTOP_LOCALES, DESKTOP_MESSAGES } from "../core/languages.ts";
import { SEARCH_PROVIDER_CATALOG } from "../profile/catalogs/search-provider-catalog.ts";
import { onboardingProviders } from "./onboarding-providers.ts";
import { type OnboardingPageData, PAGE_DATA_ID, type PageMessages } from "./page-data.ts";

/**
 * The whole set-up page as one text: its style, its script and its data. It can load nothing and run nothing else. Fails
 * when a part of the installation is missing.
 */
export async function onboardingHtml(
  pagesDir: string,
  own: Pick<OnboardingPageData, "locale" | "platform" | "registerUrl" | "prefill">,
): Promise<string> {
  const data: OnboardingPageData = {
    ...own,
    languages: DESKTOP_LOCALES.map((id) => [id, DESKTOP_LOCALE_LABELS[id]]),
    messages: pageMessages(),
    providers: onboardingProviders(),
    searchProviders: SEARCH_PROVIDER_CATALOG,
  };
  const read = (name: string) => readFile(join(pagesDir, name), "utf8");
  const [script, style] = await Promise.all([read("onboarding.js"), read("onboarding.css")]);
  // The script sets the title, and renders before the first frame.
  return `<!doctype html>
<html lang="${data.locale}">
<head>
<meta charset="utf-8">
<meta http-equiv="content-security-policy" content="${singleDocumentPolicy(style, script, "img-src data:")}">
<meta name="color-scheme" content="light dark">
<style>${style}</style>
</head>
<body>
<script type="application/json" id="${PAGE_DATA_ID}">${inlineScriptJson(data)}</script>
<script>${script}</script>
</body>
</html>`;
}

function pageMessages(): PageMessages {
  const isShown = ([key]: readonly [string, string]) =>
    /^(onboarding\.|boot\.profile$|common\.cancel$)/.test(key);
  const texts = Object.entries(DESKTOP_MESSAGES).map(([locale, all]) => [
    locale,
    Object.fromEntries(Object.entries(all).filter(isShown)),
  ]);
  return Object.fromEntries(texts);
}

/** JSON that can stand inside a script element, whatever its texts hold. */
function inlineScriptJson(value: unknown): string {
  return (JSON.stringify(value) ?? "null").replace(
    /[<\u2028\u2029]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
}
