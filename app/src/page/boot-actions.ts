import type { PageBridge } from "../../bridge/page/desktop-bridge.ts";
import type { BootActionResult } from "../../core/boot-state.ts";
import type { TextKey } from "./boot-texts.ts";
import type { ViewAction } from "./boot-view.ts";

/** Does what a button says. Answers what the user should read about it: a text of the page, or the application's own. */
export async function perform(
  bridge: PageBridge,
  { name, path }: ViewAction,
): Promise<TextKey | { readonly failure: string } | null> {
  switch (name) {
    case "resume":
      return failureOf(await bridge.resumeStartup());
    case "retry":
      return failureOf(await bridge.retryStartup());
    case "recoverTransaction":
      return failureOf(await bridge.recoverProfileTransaction());
    case "useWorkspace":
    case "chooseWorkspace":
      return failureOf(await bridge.chooseRecoveryWorkspace(path === undefined ? {} : { workspace: path }));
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

function failureOf({ ok, error }: BootActionResult): { readonly failure: string } | null {
  return ok || !error ? null : { failure: error };
}
