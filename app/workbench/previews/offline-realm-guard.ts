import { recordOf } from "../../core/record.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";

/** With these, a page could speak to other computers, and no rule for requests would see it. */
const WEBRTC_NAMES = [
  "RTCPeerConnection",
  "webkitRTCPeerConnection",
  "mozRTCPeerConnection",
  "RTCIceGatherer",
  "RTCIceTransport",
  "RTCDtlsTransport",
  "RTCSctpTransport",
  "RTCQuicTransport",
];

/** Runs before the first script of every document. */
const NATIVE_WORKBENCH_OFFLINE_REALM_GUARD = `for (const name of ${JSON.stringify(WEBRTC_NAMES)}) {
  try {
    Object.defineProperty(globalThis, name, { value: undefined, writable: false, configurable: false });
  } catch {}
}`;
const IS_GUARDED = `${JSON.stringify(WEBRTC_NAMES.slice(0, 5))}.every((name) => globalThis[name] === undefined)`;

/**
 * Takes WebRTC away from every document of an offline preview, before the first of them is loaded. Fails, and leaves nothing
 * behind, when that is not certain. A frame that the engine gives a process of its own may keep it: there the storage's bounds
 * hold.
 */
export async function installOfflineRealmGuard(record: NativeWorkbenchSurfaceRecord): Promise<void> {
  if (record.offlineRealmGuardInstalled) return;
  await record.channel.attach();
  await record.channel.command("Page.enable");
  let scriptId: string | null = null;
  try {
    const script = { source: NATIVE_WORKBENCH_OFFLINE_REALM_GUARD, runImmediately: true };
    const added = await record.channel.command("Page.addScriptToEvaluateOnNewDocument", script);
    const { identifier } = recordOf(added) ?? {};
    if (typeof identifier === "string" && identifier) scriptId = identifier;
    const question = { expression: IS_GUARDED, returnByValue: true };
    const answer = await record.channel.command("Runtime.evaluate", question);
    if (recordOf(recordOf(answer)?.result)?.value !== true) {
      throw new Error("The offline browser isolation guard could not disable WebRTC.");
    }
  } catch (error) {
    if (scriptId !== null) {
      const script = { identifier: scriptId };
      await record.channel.command("Page.removeScriptToEvaluateOnNewDocument", script).catch(() => {});
    }
    throw error;
  }
  record.offlineRealmGuardInstalled = true;
}
