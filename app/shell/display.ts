import type { Handlers } from "../bridge/register.ts";
import { BootStatus } from "../core/boot-status.ts";
import type { Ground } from "../core/ground.ts";
import type { Platform } from "../platform/platform.ts";
import { DesktopWindows, type DesktopWindowsDeps } from "./desktop-windows.ts";
import { MainDocuments } from "./main-documents.ts";
import { NativeTheme } from "./native-theme.ts";
import { appStartFailureStage } from "./opening/open-pass.ts";
import type { ShellTelemetry } from "./shell-telemetry.ts";

export interface DisplayRooms {
  readonly bootPagePath: string;
  readonly onboarding: { readonly onboardingWindow: ReturnType<DesktopWindowsDeps["onboardingWindow"]> };
  readonly telemetry: Pick<ShellTelemetry, "observeAppStartStage">;
  becameReady?(): void;
}

export type Display = ReturnType<typeof createDisplay>;

/** The windows, what they show, and how they look. */
export function createDisplay(ground: Ground, { theme, windows: system }: Platform, rooms: DisplayRooms) {
  const { onboarding, telemetry } = rooms;
  const windows = new DesktopWindows({
    theme,
    windows: system,
    onboardingWindow: () => onboarding.onboardingWindow,
  });
  const boot = new BootStatus(
    {
      ...ground,
      send: (...news) => windows.send(...news),
      phaseChanged: (phase) => {
        telemetry.observeAppStartStage(appStartFailureStage(phase));
        if (phase === "ready") rooms.becameReady?.();
      },
    },
    ground.desktopProcessStartedAt,
  );
  const nativeTheme = new NativeTheme({ theme, windows });
  const handlers = {
    getOsLocale: () => ground.locale.current,
    setNativeTheme: (_call, payload) => nativeTheme.setNativeTheme(payload),
  } satisfies Partial<Handlers>;
  return { windows, documents: new MainDocuments(windows, rooms.bootPagePath), boot, nativeTheme, handlers };
}
