/*
 * Checks how a language is chosen, from system tags, from the gateway's setting and from a stored
 * choice, and how texts fall back. The first two tests call pure functions with tables of input.
 * The last one runs DesktopLocale against a real temporary folder, and its steps build on each
 * other: the file written by the first instance is what the second one reads.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { DesktopLocale, normalizeGatewayLocale, resolveLocaleFromTags } from "./locale.ts";

// A region matters for Chinese only, so en-HK gives en. zh-TW yields nothing and leaves the
// decision to ja-JP, while zh-Hans-HK counts as Simplified because the script is looked at before
// the region. de_CH parses only after its underscore has become a hyphen. A malformed tag and the
// number 7 are skipped, not fatal.
test.each([
  [["en-HK", "fr-HK"], "en"],
  [["zh-TW", "ja-JP"], "ja"],
  [["zh-Hant-TW"], "en"],
  [["zh-Hans-HK"], "zh-Hans"],
  [["zh-HK", "zh-CN"], "zh-Hans"],
  [["pt-BR", "de_CH"], "de"],
  [["-not a tag-", 7, "es"], "es"],
  [[], "en"],
])("the languages %j give %s", (tags, locale) => {
  expect(resolveLocaleFromTags(tags)).toBe(locale);
});

// Unlike the tags above, zh-TW gives zh-Hans here, because only the first letters count. For the
// same reason deu gives de although it is no two-letter code.
test("the gateway's own setting is read by prefix", () => {
  expect(["zh-TW", "es-419", "deu", "", "english"].map(normalizeGatewayLocale)).toEqual([
    "zh-Hans",
    "es",
    "de",
    "en",
    "en",
  ]);
});

test("a choice is kept, wins over the system, and falls back to English text by text", () => {
  const userDataDir = mkdtempSync(join(tmpdir(), "locale-"));
  const application = { userDataDir, preferredLanguages: ["fr"], engineLocale: "en" };
  const locale = new DesktopLocale(application);
  let redraws = 0;
  // Two listeners share the one signal, so a single raise adds 2 to the counter.
  for (const _surface of ["menu", "tray"]) locale.changed.listen(() => redraws++);
  locale.applyChoice("de");
  locale.applyChoice("de");
  locale.applyChoice("DE");
  // Only the first call raises the signal, since it moves the language from en to de. The second
  // finds de already current and just writes the file again. DE must leave both the counter and
  // the stored text as they are.
  expect([redraws, readFileSync(join(userDataDir, "desktop-locale"), "utf8")]).toEqual([2, "de"]);
  // The German table has tray.quit but no quit.failed, so the second lookup moves on to the
  // English table.
  expect([locale.text("tray.quit"), locale.text("quit.failed")]).toEqual([
    "Pellowmarsh beenden",
    "Quit failed: the local Gateway has not stopped safely",
  ]);
  // @ts-expect-error: a key with a typo doesn't compile; one that gets here all the same is shown as it is.
  expect(locale.text("none")).toBe("none");
  // A new instance starts at en, so de can only come from the file. It also has to win over fr,
  // the system's preferred language.
  const next = new DesktopLocale(application);
  next.settle();
  expect(next.current).toBe("de");
  // The stored id has to match exactly: De isn't accepted as a choice, so settle goes on to the
  // system's tags, fr and then en, and takes fr.
  writeFileSync(join(userDataDir, "desktop-locale"), "De");
  next.settle();
  expect(next.current).toBe("fr");
  rmSync(userDataDir, { recursive: true });
});
