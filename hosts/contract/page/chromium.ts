import { exposeDesktopBridge } from "../../../app/bridge/page/desktop-bridge.ts";
import { startPage } from "../../chromium/page/start-page.ts";
import type { PageSetup } from "../../chromium/wire.ts";
import { contractProgram } from "./program.ts";

declare const hostSetup: PageSetup;

startPage(hostSetup, { bridge: { run: exposeDesktopBridge }, editor: contractProgram });
