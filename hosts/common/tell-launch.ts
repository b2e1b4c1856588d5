import type { ShellProcess } from "../../app/shell/shell-process.ts";

/** Says on the terminal what has become of a launch: one line, once. */
export function tellLaunch(): Pick<ShellProcess, "askedForSetUp" | "becameReady" | "handedOver"> {
  // The time counts from the command that has started the application. This process began a little later.
  const startedAt = Number(process.env.PELLOWMARSH_START_TIME) || performance.timeOrigin;
  const sinceStart = () => Math.round(Date.now() - startedAt);
  let hasTold = false;
  const tell = (text: string) => {
    if (!hasTold) console.log(text);
    hasTold = true;
  };
  return {
    askedForSetUp: () => tell(`ready to be set up in ${sinceStart()} ms`),
    becameReady: () => tell(`ready in ${sinceStart()} ms`),
    handedOver: () => tell("Pellowmarsh is already running: its window is in front."),
  };
}
