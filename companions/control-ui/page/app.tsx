import { render } from "preact";
import "./styles/tokens.css";
import "./styles/controls.css";
import "./styles/shell.css";
import { messageOf } from "./controls.tsx";
import { Desktop } from "./desktop.ts";
import { keepFocus } from "./keep-focus.ts";
import { Navigation } from "./navigation.ts";
import { eventNames } from "./operations.ts";
import { Shell } from "./shell.tsx";
import { restoreTheme } from "./theme.ts";

/** The whole page is drawn anew on every change, which keeps focus and typed text: only what differs is touched. */
const draw = () => render(<Shell desktop={desktop} navigation={navigation} />, document.body);
const desktop = new Desktop(draw);
const navigation = new Navigation(draw);

if (window.pellowmarshDesktop) {
  draw();
  keepFocus();
  restoreTheme(desktop);
  desktop
    .start(eventNames, (session) => navigation.go("/chat", session))
    .catch((error) => desktop.note("start", messageOf(error)));
} else {
  // The gateway serves this page under its own address too.
  document.body.textContent = "Please open this page in Pellowmarsh.";
}
