import { annotationEditorProgram } from "../../../app/workbench/annotation/page/annotation-editor.ts";
import { startProgram } from "./start-program.ts";

startProgram(annotationEditorProgram);
