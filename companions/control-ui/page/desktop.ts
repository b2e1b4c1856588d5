/** The bridge as the desktop shell gives it: every operation answers a promise. */
export type Desktop = Readonly<Record<string, (...arguments_: unknown[]) => Promise<unknown>>>;
type Subscribe = (callback: (data: unknown) => void) => () => void;

declare global {
  interface Window {
    readonly pellowmarshDesktop?: Desktop;
  }
}

export const desktop: Desktop = window.pellowmarshDesktop ?? {};

export async function call<T = unknown>(name: string, ...arguments_: unknown[]): Promise<T> {
  const operation = desktop[name];
  if (!operation) throw new Error(`This desktop has no operation ${name}.`);
  return (await operation(...arguments_)) as T;
}

export function subscribe<T>(name: string, listener: (data: T) => void): void {
  const operation = desktop[name] as unknown as Subscribe | undefined;
  operation?.((data) => listener(data as T));
}

export interface BootStatus {
  readonly phaseId: string;
  readonly label: string;
}

export interface BootState {
  readonly status: BootStatus;
  readonly error: { readonly message: string } | null;
}

export interface Connection {
  readonly revision: number;
  readonly status: "starting" | "ready" | "stopped" | "error";
  readonly instanceId: string | null;
  readonly httpUrl: string | null;
  readonly wsUrl: string | null;
  readonly authToken: string | null;
  readonly error: string | null;
}
