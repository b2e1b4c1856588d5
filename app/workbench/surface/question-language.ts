import type { Application } from "../../platform/application.ts";

/**
 * Questions about pages come in two languages. The system's language decides, not the one that was chosen for the application.
 */
export function speaksChinese({ engineLocale }: Pick<Application, "engineLocale">): boolean {
  return /^zh/i.test(engineLocale);
}
