import { exposeDesktopBridge } from "../../../app/bridge/page/desktop-bridge.ts";
import { pageHost } from "./page-host.ts";

exposeDesktopBridge(pageHost);
