import { startProgram } from "../../electron/page/start-program.ts";
import { contractProgram } from "./program.ts";

startProgram(contractProgram);
