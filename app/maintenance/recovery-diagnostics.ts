import type { DesktopRecoveryState } from "./recovery-state.ts";

export interface DiagnosticsContext {
  readonly version: string;
  readonly platform: NodeJS.Platform;
  readonly userDataDir: string;
  readonly homeDir: string;
  readonly profileHome: string;
}

/** A path without what it tells of the user. The user-data directory usually lies in the home, so it comes first. */
function redactPath(path: string, { userDataDir, homeDir }: DiagnosticsContext): string {
  if (!path) return path;
  for (const [root, name] of [
    [userDataDir, "<USER_DATA>"],
    [homeDir, "<HOME>"],
  ] as const) {
    if (path === root || path.startsWith(`${root}/`) || path.startsWith(`${root}\\`)) {
      return name + path.slice(root.length);
    }
  }
  return "<EXTERNAL_PATH>";
}

/** The same for words that may name folders anywhere. */
function redactText(text: string, { userDataDir, homeDir }: DiagnosticsContext): string {
  return text.replaceAll(userDataDir, "<USER_DATA>").replaceAll(homeDir, "<HOME>");
}

/** The report that a user can paste into a message to the makers. */
export function sanitizedRecoveryDiagnostics(
  {
    maintenance,
    maintenanceDetail,
    recoveryInspection: inspection,
  }: Pick<DesktopRecoveryState, "maintenance" | "maintenanceDetail" | "recoveryInspection">,
  context: DiagnosticsContext,
): string {
  const redact = (path: string) => redactPath(path, context);
  return JSON.stringify(
    {
      schema_version: 1,
      app_version: context.version,
      platform: context.platform,
      profile_kind: "primary",
      outcome: inspection?.outcome ?? "recovery_required",
      stable_code: inspection?.stable_code ?? "desktop_recovery_state_unavailable",
      maintenance: maintenance && { ...maintenance, detail: redactText(maintenanceDetail, context) || null },
      primary_home: redact(inspection?.primary_home ?? context.profileHome),
      effective_workspace: inspection?.effective_workspace ? redact(inspection.effective_workspace) : null,
      candidates: (inspection?.candidates ?? []).map(({ kind, path, exists, valid, configured }) => ({
        kind,
        path: redact(path),
        exists,
        valid,
        configured,
      })),
      allowed_actions: inspection?.allowed_actions ?? [],
      transaction_id: inspection?.transaction_id ?? null,
      revision: inspection?.revision ?? 0,
    },
    null,
    2,
  );
}
