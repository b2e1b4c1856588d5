/** What only the shell that launched this gateway may ask. Each request proves itself before anything is done. */
import { type Answer, hasExactly, json, type Route, record } from "../../common/http.ts";
import { isSameSecret, isToken, LIFECYCLE_PROTOCOL, type OwnFacts, prove } from "../proofs.ts";
import type { Activity } from "./tasks.ts";

/** How long a stop may take: the orderly part, and the time after which the gateway ends itself. */
export interface StopBudget {
  /**
   * This is a share of totalMs, not time on top of it.
   */
  readonly cleanupMs: number;
  readonly totalMs: number;
}

export interface DesktopRoutesDeps {
  readonly nonce: string;
  /**
   * Called anew for each proof, so a proof covers the facts as they are at that moment.
   */
  facts(): OwnFacts;
  activity(): Activity;
  /**
   * The plain shutdown calls this without a budget, the lifecycle request with one.
   */
  stop(budget?: StopBudget): void;
}

const UNPROVEN: Answer = json({ error: "unauthorized" }, 401);
const INVALID: Answer = json({ error: "invalid_request" }, 400);
const QUIT_LIMIT_MS = 10_000;
/** What the gateway takes beyond the offered time before it ends itself. */
const TERMINATION_MS = 5_000;

export function desktopRoutes({ nonce, facts, activity, stop }: DesktopRoutesDeps): Route[] {
  // The proof covers the gateway's facts together with the fields, but only the fields are sent.
  // Whoever checks it must already know the facts, for instance from the identity answer.
  const signed = (fields: object, status: number, after?: () => void): Answer => ({
    ...json({ ...fields, proof: prove(nonce, { ...facts(), ...fields }) }, status),
    ...(after ? { after } : {}),
  });

  return [
    {
      method: "POST",
      path: "/api/desktop/identity",
      async handle(call) {
        const challenge = record(await call.json())?.challenge;
        if (!isToken(challenge)) return INVALID;
        // Here the facts themselves are sent. The caller's challenge is part of what is proved, so
        // an answer recorded for another challenge doesn't fit.
        const identity = { ...facts(), challenge };
        return json({ ...identity, proof: prove(nonce, identity) });
      },
    },
    {
      method: "POST",
      path: "/api/desktop/shutdown",
      async handle(call) {
        const request = record(await call.json());
        if (!request || !isToken(request.challenge)) return INVALID;
        const { challenge, proof } = request;
        // The action is part of the proof, so a proof made for an identity request can't serve to
        // stop the gateway.
        if (!isSameSecret(proof, prove(nonce, { ...facts(), challenge, action: "shutdown" })))
          return UNPROVEN;
        // The stop is handed over with the answer instead of being called here, so that the
        // handler returns its 202 first.
        return { ...json({ accepted: true }, 202), after: () => stop() };
      },
    },
    {
      method: "POST",
      path: "/api/desktop/lifecycle",
      async handle(call) {
        const body = record(await call.json());
        if (!body || !isToken(body.challenge)) return INVALID;
        // The proof is made over all the other members as they came, so changing, adding or
        // removing one breaks it. Only then are the protocol and the action looked at.
        const { proof, ...request } = body;
        if (!isSameSecret(proof, prove(nonce, { ...facts(), ...request }))) return UNPROVEN;
        const { action, challenge, lifecycle_protocol, mode, remaining_ms: offered } = request;
        if (lifecycle_protocol !== LIFECYCLE_PROTOCOL) return INVALID;
        const reply = { lifecycle_protocol, challenge };
        // An extra member, such as a mode, makes this no status request. It then fails the quit
        // check as well and ends as invalid.
        if (action === "status" && hasExactly(request, "lifecycle_protocol", "action", "challenge")) {
          return signed({ ...reply, action: "status_ack", activity: activity() }, 200);
        }
        const isQuit =
          action === "shutdown" &&
          mode === "quit" &&
          hasExactly(request, "lifecycle_protocol", "action", "challenge", "mode", "remaining_ms");
        if (!isQuit || typeof offered !== "number" || !Number.isInteger(offered)) return INVALID;
        if (offered < 0 || offered > QUIT_LIMIT_MS) return INVALID;
        // An offer of 4000 ms gives 4000 for the cleanup and 9000 in total; the highest offer,
        // 10000, gives 15000.
        const budget = { cleanupMs: offered, totalMs: offered + TERMINATION_MS };
        const accepted = {
          accepted_mode: "quit",
          remaining_ms: budget.cleanupMs,
          total_remaining_ms: budget.totalMs,
        };
        return signed({ ...reply, action: "shutdown_ack", ...accepted }, 202, () => stop(budget));
      },
    },
  ];
}
