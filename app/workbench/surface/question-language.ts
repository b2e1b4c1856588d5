import type { Application } from "../../platform/application.ts";

/** The questions about pages come in two languages, by the system's and not by the one chosen for the application. */
export function speaksChinese({ engineLocale }: Pick<Application, "engineLocale">): boolean {
  return /^zh/i.test(engineLocale);
}
