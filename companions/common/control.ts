/**
 * Faults on demand and one event log for all companions. Both live in a control directory, which the variable
 * PELLOWMARSH_COMPANIONS names; without it nothing ever fails on purpose and nothing is noted.
 */
import { appendFileSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export type FaultKind =
  "delay" | "hang" | "refuse" | "status" | "old" | "wrong" | "garbage" | "flood" | "cut" | "exit" | "die";

export interface Fault<K extends FaultKind = FaultKind> {
  /** Names the fault in the hit count; a fault with a new id starts from zero. */
  readonly id: string;
  /** The companion, then a step or an HTTP method and path; `*` stands for any characters. */
  readonly at: string;
  readonly do: K;
  readonly ms?: number;
  /** The refusal's stable code, or the exit status. */
  readonly code?: string | number;
  readonly status?: number;
  readonly body?: string;
  readonly text?: string;
  /** How often the fault strikes at most. */
  readonly times?: number;
  /** How many hits pass before the first strike. */
  readonly skip?: number;
}

export interface CompanionEvent {
  readonly time: string;
  readonly who: string;
  readonly pid: number;
  readonly event: string;
  readonly [detail: string]: unknown;
}

const CONTROL_VARIABLE = "PELLOWMARSH_COMPANIONS";
/** More than a pipe or a socket pair holds, so that a companion blocks when its caller doesn't read. */
const CHATTER_BYTES = 256 * 1024;

function matches(pattern: string, point: string): boolean {
  const parts = pattern.split("*").map((part) => part.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"));
  return new RegExp(`^${parts.join(".*")}$`).test(point);
}

/** A companion's own side of the control directory. */
export class Control {
  readonly #who: string;
  readonly #directory: string | null;

  constructor(who: string, environment: NodeJS.ProcessEnv = process.env) {
    this.#who = who;
    this.#directory = environment[CONTROL_VARIABLE] || null;
  }

  /** Notes an event. Details hold no key, token or proof. */
  note(event: string, detail: Readonly<Record<string, unknown>> = {}): void {
    if (!this.#directory) return;
    const entry = { time: new Date().toISOString(), who: this.#who, pid: process.pid, event, ...detail };
    try {
      appendFileSync(join(this.#directory, "events.jsonl"), `${JSON.stringify(entry)}\n`);
    } catch {
      // The test has ended and removed its directory, while the companion still runs.
    }
  }

  /**
   * A point where a fault may strike. Faults that wait, hang or end the process happen here. All others are answered for the
   * caller to carry out, which names those that it can in `understood`.
   */
  async strike<K extends FaultKind = never>(
    step: string,
    understood: readonly K[] = [],
  ): Promise<Fault<K> | null> {
    if (!this.#directory) return null;
    const point = step ? `${this.#who} ${step}` : this.#who;
    for (const fault of this.#faults()) {
      if (!matches(fault.at, point) || !this.#isHit(fault)) continue;
      this.note("fault", { id: fault.id, at: point, do: fault.do });
      if (fault.do === "delay") {
        await new Promise((resolve) => setTimeout(resolve, fault.ms ?? 0));
      } else if (fault.do === "hang") {
        await new Promise(() => setInterval(() => {}, 60_000));
      } else if (fault.do === "exit") {
        if (fault.text) process.stdout.write(`${fault.text}\n`);
        process.exit(Number(fault.code ?? 1));
      } else if (fault.do === "die") {
        if (fault.ms) setTimeout(() => process.kill(process.pid, "SIGKILL"), fault.ms).unref();
        else process.kill(process.pid, "SIGKILL");
      } else {
        const own = understood.find((kind) => kind === fault.do);
        if (own) return { ...fault, do: own };
        this.note("fault-unsupported", { id: fault.id, at: point, do: fault.do });
        process.stderr.write(`companion: nothing at "${point}" can be "${fault.do}"\n`);
      }
    }
    return null;
  }

  /** Fills standard error with harmless text, so that a caller that never reads it is found out. */
  chatter(line: string): void {
    process.stderr.write(`${line}\n`);
    if (!this.#directory || process.stderr.isTTY) return;
    const filler = `${".".repeat(99)}\n`;
    process.stderr.write(filler.repeat(Math.ceil(CHATTER_BYTES / filler.length)));
  }

  #faults(): Fault[] {
    try {
      return JSON.parse(readFileSync(join(this.#directory ?? "", "faults.json"), "utf8"));
    } catch (error) {
      if (error instanceof Error && "code" in error && error.code === "ENOENT") return [];
      throw error;
    }
  }

  /** Counts a hit with a file that only one process can create, so that the count holds over restarts. */
  #isHit(fault: Fault): boolean {
    const skip = fault.skip ?? 0;
    if (!skip && fault.times === undefined) return true;
    const hits = join(this.#directory ?? "", "hits");
    mkdirSync(hits, { recursive: true });
    for (let hit = 0; ; hit++) {
      if (hit >= skip + (fault.times ?? Number.POSITIVE_INFINITY)) return false;
      try {
        writeFileSync(join(hits, `${encodeURIComponent(fault.id)}.${hit}`), "", { flag: "wx" });
        return hit >= skip;
      } catch (error) {
        if (!(error instanceof Error && "code" in error && error.code === "EEXIST")) throw error;
      }
    }
  }
}

/** A test's side of a control directory. */
export class ControlDirectory {
  readonly path: string;

  constructor(path: string) {
    this.path = path;
    mkdirSync(path, { recursive: true });
  }

  /** What a companion, or the shell above it, needs in its environment. */
  get environment(): { [CONTROL_VARIABLE]: string } {
    return { [CONTROL_VARIABLE]: this.path };
  }

  /** Replaces all faults, also for companions that run. */
  setFaults(faults: readonly Fault[]): void {
    const temporary = join(this.path, `faults.${process.pid}.tmp`);
    writeFileSync(temporary, JSON.stringify(faults));
    renameSync(temporary, join(this.path, "faults.json"));
  }

  /** Everything noted so far. */
  events(): CompanionEvent[] {
    let text: string;
    try {
      text = readFileSync(join(this.path, "events.jsonl"), "utf8");
    } catch {
      return [];
    }
    return text
      .slice(0, text.lastIndexOf("\n") + 1)
      .split("\n")
      .filter(Boolean)
      .map((line) => JSON.parse(line));
  }

  /** Waits for the first event that has this name, or passes this test. Fails after `timeoutMs`. */
  async until(
    wanted: string | ((event: CompanionEvent) => boolean),
    timeoutMs = 60_000,
  ): Promise<CompanionEvent> {
    const isWanted = typeof wanted === "string" ? (event: CompanionEvent) => event.event === wanted : wanted;
    for (const deadline = performance.now() + timeoutMs; ; ) {
      const events = this.events();
      const found = events.find(isWanted);
      if (found) return found;
      if (performance.now() > deadline) {
        const seen = events.map((event) => `${event.who} ${event.event}`).join(", ") || "nothing";
        throw new Error(
          `No event ${typeof wanted === "string" ? `"${wanted}"` : "passed"} in ${timeoutMs} ms; seen: ${seen}`,
        );
      }
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
  }
}
