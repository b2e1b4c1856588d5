import { EventEmitter } from "node:events";
import type { BrowserWindowConstructorOptions, HandlerDetails, WebContents } from "electron";
import { expect, test, vi } from "vitest";
import type { PageOptions } from "../../app/platform/pages.ts";
import { Needs } from "../common/needs.ts";
import { Pages } from "./pages.ts";
import { answerPopup } from "./popups.ts";
import type { ElectronStorages } from "./storage.ts";
import { ElectronViews } from "./views.ts";

class Contents extends EventEmitter {
  readonly id = 1;
  readonly debugger = new EventEmitter();
  setWindowOpenHandler() {}
}

const engine = vi.hoisted(() => ({ made: [] as object[], pages: [] as object[] }));
vi.mock("electron", () => ({
  webContents: { getAllWebContents: () => engine.pages },
  WebContentsView: class {
    readonly webContents: object;
    constructor(options: { readonly webContents?: object }) {
      engine.made.push(options);
      this.webContents = options.webContents ?? new Contents();
    }
    setVisible() {}
  },
}));

test.each([true, false])(
  "a popup gets the options of its view and the limits of its opener (the engine has made it: %s)",
  (hasPage) => {
    const storage = { needs: new Needs(), session: {} };
    const storages = { own: () => storage } as unknown as ElectronStorages;
    const views = new ElectronViews(new Pages(storages, "/scripts"));
    const options: PageOptions = { script: "prompt", devTools: false, dialogs: "on", spellCheck: false };
    const loads: boolean[] = [];
    const answer = answerPopup(
      { url: "https://a.test/", referrer: { url: "" } } as HandlerDetails,
      () => (offer) => {
        loads.push(offer.loads);
        return views.createView({ ...options, offer });
      },
      {},
    );
    const contents = new Contents() as unknown as WebContents;
    engine.pages = [contents];
    engine.made = [];
    const given = {
      webPreferences: { openerSandboxFlags: 5 },
      ...(hasPage && { webContents: contents }),
    } as BrowserWindowConstructorOptions;
    const shown = answer.action === "allow" && answer.createWindow?.(given);

    expect(loads).toEqual([hasPage]);
    expect(shown === contents).toBe(hasPage);
    expect(engine.made).toMatchObject([
      {
        webPreferences: {
          preload: expect.stringMatching(/prompt\.cjs$/),
          plugins: true,
          focusOnNavigation: false,
          openerSandboxFlags: 5,
        },
      },
    ]);
  },
);
