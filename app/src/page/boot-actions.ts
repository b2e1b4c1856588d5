import type { PageBridge } from "../../bridge/page/desktop-bridge.ts";
import type { BootActionResult } from "../../core/boot-state.ts";
import type { TextKey } from "./boot-texts.ts";
import type { ViewAction } from "./boot-view.ts";

/** What the user should read about an action: a text of the page, or the application's own. */
export type ActionAnswer = TextKey | { readonly failure: string; readonly within?: TextKey } | null;

/** Does what a button says. */
export async function perform(bridge: PageBridge, { name, path }: ViewAction): Promise<ActionAnswer> {
  switch (name) {
    // The page answers these itself.
    case "askReset":
    case "keep":
      return null;
    case "resume":
      return failureOf(await bridge.resumeStartup());
    case "retry":
      return failureOf(await bridge.retryStartup());
    case "recoverTransaction":
      return failureOf(await bridge.recoverProfileTransaction());
    case "useWorkspace":
    case "chooseWorkspace":
      return failureOf(await bridge.chooseRecoveryWorkspace(path === undefined ? {} : { workspace: path }));
    case "reset": {
      const { ok, detail = "" } = await bridge.resetDesktopSettings();
      return ok ? null : { failure: detail, within: "answer.notReset" };
    }
    case "download":
      await bridge.openLatestDownloadPage();
      return null;
    case "copyDiagnostics":
      return (await bridge.copyRecoveryDiagnostics()) ? "answer.copied" : null;
    case "keychain":
      await bridge.openKeychainAccess();
      return null;
    case "restartApp":
      await bridge.restartApp();
      return null;
    case "revealData":
      await bridge.revealRecoveryPath({ target: "home" });
      return null;
    case "showLog":
      await bridge.revealGatewayLog();
      return null;
    case "quit":
      await bridge.quitApp();
      return null;
  }
}

function failureOf({ ok, error }: BootActionResult): ActionAnswer {
  return ok || !error ? null : { failure: error };
}
