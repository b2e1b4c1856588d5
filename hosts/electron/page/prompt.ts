import { browserPromptProgram } from "../../../app/browser/page/browser-prompt.ts";
import { startProgram } from "./start-program.ts";

startProgram(browserPromptProgram);
