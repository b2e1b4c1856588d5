import { expect, test, vi } from "vitest";
import { PageSignals } from "../common/page-signals.ts";
import { createElectronMenus } from "./menus.ts";
import type { ElectronPage } from "./page.ts";

const menu = vi.hoisted(() => ({ items: [] as { readonly label?: string; click?(): void }[] }));
vi.mock("electron", () => ({
  Menu: {
    buildFromTemplate: (items: typeof menu.items) => ({ items }),
    setApplicationMenu: (made: typeof menu) => Object.assign(menu, made),
  },
  webContents: { getFocusedWebContents: () => null },
}));

test("a zoom by the menu is kept by the page, and the application hears of it", () => {
  const page = Object.assign(new PageSignals(), { zoom: 1 });
  const told = vi.fn();
  page.zoomChanged.listen(told);
  createElectronMenus({ of: () => page as unknown as ElectronPage }).setApplicationMenu([
    { kind: "command", command: "zoomIn" },
    { kind: "command", command: "resetZoom" },
  ]);
  const seen = menu.items.map(({ click, label }) => {
    click?.();
    return [label, page.zoom];
  });
  expect(seen).toEqual([
    ["Zoom In", 1.2],
    ["Actual Size", 1],
  ]);
  expect(told).toHaveBeenCalledTimes(2);
});
