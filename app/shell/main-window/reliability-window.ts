import type { AppWindow } from "../../platform/windows.ts";
import type { DesktopWindows } from "../desktop-windows.ts";
import type { ShellTelemetry } from "../shell-telemetry.ts";

/** Keeps telemetry told whether the user has the application in front of them. */
export function trackDesktopReliabilityWindow(
  window: AppWindow,
  {
    telemetry,
    windows,
  }: {
    readonly telemetry: Pick<ShellTelemetry, "setForeground">;
    readonly windows: Pick<DesktopWindows, "desktopReliabilityIsForeground">;
  },
): void {
  const refresh = () => telemetry.setForeground(windows.desktopReliabilityIsForeground());
  window.changed.listen((change) => {
    // While the user drags an edge, nothing changes but the size.
    if (change !== "resized") refresh();
  });
  window.closed.listen(refresh);
}
