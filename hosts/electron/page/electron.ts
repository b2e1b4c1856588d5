import type { PagePort } from "../../../app/platform/bridge.ts";

type Heard = (event: { readonly ports: readonly PagePort[] }, ...sent: unknown[]) => void;

/**
 * What a sandboxed page script uses of the engine. The published types would bring the names of Node.js into every
 * page script; `page-types.ts` holds these against them instead.
 */
export interface PageSide {
  readonly contextBridge: {
    exposeInMainWorld(name: string, functions: unknown): void;
    executeInMainWorld(script: { readonly func: () => unknown }): unknown;
  };
  readonly ipcRenderer: {
    invoke(channel: string, ...sent: unknown[]): Promise<unknown>;
    send(channel: string, ...sent: unknown[]): void;
    sendSync(channel: string, ...sent: unknown[]): unknown;
    on(channel: string, listener: Heard): unknown;
    removeListener(channel: string, listener: Heard): unknown;
    setMaxListeners(count: number): unknown;
  };
  readonly webUtils: { getPathForFile(file: object): string };
}

declare const require: (module: "electron") => PageSide;

export const { contextBridge, ipcRenderer, webUtils } = require("electron");
