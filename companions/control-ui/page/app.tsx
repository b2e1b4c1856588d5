import { render } from "preact";
import "./styles/tokens.css";
import "./styles/controls.css";
import "./styles/shell.css";
import { Attachments } from "./attachments.ts";
import { messageOf } from "./controls.tsx";
import { Desktop } from "./desktop.ts";
import { Gateway } from "./gateway.ts";
import { keepFocus } from "./keep-focus.ts";
import { Navigation } from "./navigation.ts";
import { eventNames } from "./operations.ts";
import { Shell } from "./shell.tsx";
import { restoreTheme } from "./theme.ts";
import { viewAt, views } from "./views.ts";
import { Workbench } from "./workbench/workbench.ts";

const desktop = new Desktop(draw);
const gateway = new Gateway(desktop);
const attachments = new Attachments(desktop, gateway);
const navigation = new Navigation(draw);
const workbench = new Workbench(desktop, gateway, navigation, () => {
  if (viewAt(navigation.path) === views[0]) navigation.go("/sessions");
});

/** The whole page is drawn anew on every change, which keeps focus and typed text: only what differs is touched. */
function draw(): void {
  render(<Shell {...{ desktop, gateway, attachments, navigation, workbench, views }} />, document.body);
}

async function start(): Promise<void> {
  // The desktop keeps the session of a link until this page takes it, also when it has announced it.
  const takeSession = async () => {
    const session = await desktop.call<string | null>("getPendingSessionDeepLink");
    if (session !== null) navigation.go("/chat", session);
  };
  desktop.listen("onSessionDeepLink", () => void takeSession());
  desktop.subscribe(eventNames);
  await gateway.start();
  await takeSession();
}

if (window.pellowmarshDesktop) {
  draw();
  keepFocus();
  restoreTheme(desktop);
  start().catch((error) => desktop.note("start", messageOf(error)));
} else {
  // The gateway serves this page under its own address too.
  document.body.textContent = "Please open this page in Pellowmarsh.";
}
