import { exposeDesktopBridge } from "../../../app/bridge/page/desktop-bridge.ts";
import { browserPromptProgram } from "../../../app/browser/page/browser-prompt.ts";
import { annotationEditorProgram } from "../../../app/workbench/annotation/page/annotation-editor.ts";
import type { PageSetup } from "../wire.ts";
import { startPage } from "./start-page.ts";

declare const hostSetup: PageSetup;

// A new page script also gets a file beside this one's twin in `hosts/electron/page`, and its row in the build.
startPage(hostSetup, {
  bridge: { run: exposeDesktopBridge },
  prompt: browserPromptProgram,
  editor: annotationEditorProgram,
});
