import { expect, test } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import type { DesktopCleanupItem, DesktopCleanupReport } from "./cleanup-pages.ts";
import { DesktopCleanupPreviewStore } from "./cleanup-preview-store.ts";
import { parseDesktopCleanupProtocol } from "./cleanup-protocol.ts";
import { cleanupInventoryDetail } from "./cleanup-question.ts";
import { sameDesktopCleanupScope } from "./cleanup-scope.ts";

const item = (path: string, more: Partial<DesktopCleanupItem> = {}): DesktopCleanupItem => ({
  kind: "profile",
  path,
  exists: true,
  identity: null,
  ...more,
});
const report = (...items: readonly DesktopCleanupItem[]): DesktopCleanupReport => ({
  schema_version: 1,
  outcome: "ready",
  stable_code: "cleanup_ready",
  mode: "delete-current-profile",
  items,
  transaction_id: "t",
  revision: 0,
  scope_fingerprint: "0".repeat(64),
});

test.each([
  ["another order", [item("/u/b", { exists: false }), item("/u/a")], true],
  ["one place more", [item("/u/a"), item("/u/b"), item("/u/c")], false],
  ["the same place twice", [item("/u/a"), item("/u/b"), item("/u/b")], false],
  ["another kind of place", [item("/u/a"), item("/u/b", { kind: "logs" })], false],
])("%s, compared with the approved scope", (_, items, isSame) => {
  expect(sameDesktopCleanupScope(report(item("/u/a"), item("/u/b")), report(...items), "/u")).toBe(isSame);
});

test("nothing outside the user-data folder is ever an approved scope", () => {
  for (const [path, isInside] of [
    ["/u", true],
    ["/u/..cache", true],
    ["/u/../v", false],
    ["/uu", false],
  ] as const) {
    expect(sameDesktopCleanupScope(report(item(path)), report(item(path)), "/u")).toBe(isInside);
  }
});

test("a listing can be approved once, by its id, for ten minutes", async () => {
  const clock = new FakeClock();
  const store = new DesktopCleanupPreviewStore(clock);
  const shown = report(item("/u/a"));
  expect(store.consume(store.create(shown).id)?.report).toBe(shown);
  const { id } = store.create(shown);
  expect([store.consume("guessed"), store.consume(id)]).toEqual([null, null]);
  const late = store.create(shown).id;
  await clock.advance(600_001);
  expect(store.consume(late)).toBeNull();
});

test.each([
  [{ schema_version: 2 }, "an unsupported protocol schema"],
  [{ mode: "delete-something" }, "an invalid outcome or mode"],
  [{ revision: 1.5 }, "an invalid revision"],
  [{ scope_fingerprint: "A".repeat(64) }, "an invalid scope fingerprint"],
  [{ items: [{ kind: "logs", path: "/u", exists: true }] }, "an invalid inventory item"],
])("an answer with %j is refused", (change, reason) => {
  const answer = report(item("/u/a"));
  expect(parseDesktopCleanupProtocol({ ...answer, more: 1 })).toEqual(answer);
  expect(() => parseDesktopCleanupProtocol({ ...answer, ...change })).toThrow(reason);
});

test("a dialog names eight places, and says how many more there are", () => {
  const places = Array.from({ length: 11 }, (_, index) => item(`/u/${index}`));
  const detail = cleanupInventoryDetail(report(item("/u/gone", { exists: false }), ...places), () => "more");
  expect(detail.split("\n")).toEqual([...places.slice(0, 8).map(({ path }) => path), "+3 more"]);
});
