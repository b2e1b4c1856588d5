import { exposeDesktopBridge } from "../../../app/bridge/page/desktop-bridge.ts";
import { startProgram } from "./start-program.ts";

startProgram({ run: exposeDesktopBridge });
