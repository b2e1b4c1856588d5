import { annotationEditorProgram } from "../../../app/workbench/page/annotation-editor.ts";
import { startProgram } from "./start-program.ts";

startProgram(annotationEditorProgram);
