import type { MenuCommand } from "../../app/platform/menus.ts";
import type { PageSignals } from "./page-signals.ts";

/** What a page's zoom can be. */
export function zoomWithin(factor: number): number {
  return Math.min(3, Math.max(0.5, factor));
}

/** The zoom after one step with Control and the wheel. The keyboard's steps are the same. */
export function zoomStep(zoom: number, direction: "in" | "out"): number {
  return zoomWithin(direction === "in" ? zoom * 1.2 : zoom / 1.2);
}

const ZOOMS = {
  resetZoom: () => 1,
  zoomIn: (zoom: number) => zoomStep(zoom, "in"),
  zoomOut: (zoom: number) => zoomStep(zoom, "out"),
} as const;

export type ZoomCommand = keyof typeof ZOOMS;

export const isZoom = (command: MenuCommand): command is ZoomCommand => command in ZOOMS;

/** The user has chosen the command in a menu. */
export function runZoom(command: ZoomCommand, page: (PageSignals & { zoom: number }) | null): void {
  if (!page) return;
  page.zoom = ZOOMS[command](page.zoom);
  page.zoomChanged.raise();
}
