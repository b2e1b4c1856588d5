import { call } from "../desktop.ts";
import { facts, h, messageOf, section } from "../dom.ts";
import type { DesktopState } from "../state.ts";

const TEXTS = {
  starting: ["wait", "The gateway is starting."],
  ready: ["good", "Ready when you are."],
  stopped: ["wait", "The gateway has stopped."],
  error: ["bad", "The gateway could not start."],
} as const;

interface Task {
  readonly id: string;
  readonly kind: string;
}

async function api(method: string, path: string, body?: unknown): Promise<unknown> {
  const response = await fetch(`/api/companion/${path}`, {
    method,
    headers: { "content-type": "application/json" },
    body: body === undefined ? undefined : JSON.stringify(body),
  });
  if (!response.ok) throw new Error(`The gateway answered ${response.status}.`);
  return response.status === 204 ? null : response.json();
}

/** The state of the desktop in plain words, what can be done about it, and a task to try the gateway with. */
export function startView(state: DesktopState): () => HTMLElement[] {
  const tasks: Task[] = [];
  let problem = "";

  const attempt = (action: () => Promise<unknown>) => async () => {
    problem = "";
    try {
      await action();
    } catch (error) {
      problem = messageOf(error);
    }
    state.note("action", problem || "done");
  };
  const start = attempt(async () => {
    tasks.push((await api("POST", "tasks", { kind: "running", seconds: 120 })) as Task);
  });
  const end = (task: Task) =>
    attempt(async () => {
      await api("DELETE", `tasks/${encodeURIComponent(task.id)}`);
      tasks.splice(tasks.indexOf(task), 1);
    });

  return () => {
    const { connection, boot } = state;
    const [mood, text] = TEXTS[connection?.status ?? "starting"];
    const error = boot?.error?.message ?? connection?.error;
    return [
      h("h1", {}, state.sessionKey ? `Session ${state.sessionKey}` : "New conversation"),
      h("p", { className: "lead" }, "Your agent works on this computer, through its own gateway."),
      error
        ? h(
            "section",
            { className: "problem", role: "alert" },
            h("h2", {}, "Something went wrong"),
            h("p", {}, error),
            h(
              "div",
              { className: "row" },
              h("button", { className: "main", onclick: attempt(() => call("resumeStartup")) }, "Resume"),
              h("button", { onclick: attempt(() => call("retryStartup")) }, "Restart the gateway"),
              h("button", { onclick: attempt(() => call("revealGatewayLog")) }, "Show the log"),
            ),
          )
        : null,
      section(
        "Gateway",
        h("p", { className: "state", "data-state": mood, id: "gateway-state" }, text),
        facts({
          Start: boot?.status.label,
          Address: connection?.httpUrl,
          "Live channel": state.channel,
          "Running tasks": state.activity?.running ?? 0,
        }),
      ),
      section(
        "Tasks",
        h(
          "ul",
          { className: "list" },
          ...tasks.map((task) =>
            h(
              "li",
              {},
              h("span", {}, `Task ${task.id.slice(0, 8)}`),
              h("button", { onclick: end(task) }, "End"),
            ),
          ),
        ),
        h(
          "div",
          { className: "row" },
          h(
            "button",
            { className: "main", id: "start-task", disabled: connection?.status !== "ready", onclick: start },
            "Start a task",
          ),
          problem ? h("span", { className: "error", role: "alert" }, problem) : null,
        ),
      ),
    ].filter((element) => element !== null);
  };
}
