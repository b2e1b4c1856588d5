import { exposeDesktopBridge } from "../../../app/bridge/page/desktop-bridge.ts";
import type { PageSetup } from "../wire.ts";
import { startPage } from "./start-page.ts";

declare const hostSetup: PageSetup;

startPage(hostSetup, { bridge: { run: exposeDesktopBridge } });
