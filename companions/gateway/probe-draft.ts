/**
 * `models probe-draft`: says whether a draft of the model service's settings would work. It asks no provider: a key that
 * begins with "bad" is rejected, and every other draft passes.
 */
import { text } from "node:stream/consumers";
import type { Control } from "../common/control.ts";
import { record } from "../common/http.ts";
import { keyDigest } from "./launch.ts";

/** More than the caller takes. */
const FLOOD_CHARACTERS = 300_000;

/** Reads the draft from standard input; answers the exit status. */
export async function probeDraft(control: Control): Promise<number> {
  const fault = await control.strike("", ["refuse", "garbage", "flood", "cut"]);
  const draft = record(JSON.parse(await text(process.stdin))) ?? {};
  control.chatter("provider probe");
  const { providerId, model, apiKey, baseUrl, timeout } = draft;
  const key = String(apiKey ?? "");
  control.note("probed", { providerId, model, baseUrl, timeout, sha256: key && keyDigest(key) });
  if (fault?.do === "cut") return 1;
  if (fault?.do === "garbage" || fault?.do === "flood") {
    process.stdout.write(fault.do === "garbage" ? "done" : " ".repeat(FLOOD_CHARACTERS));
    return 0;
  }
  const kind = fault?.do === "refuse" ? String(fault.code) : key.startsWith("bad") ? "auth_invalid" : "";
  const detail = kind && "The provider did not accept the request.";
  process.stdout.write(
    JSON.stringify({ ok: !kind, kind, detail, latency_ms: Math.round(performance.now()) }),
  );
  return kind ? 1 : 0;
}
