/** Models that answer requests with the account's key. Every request is noted, so that a second one doesn't go unseen. */
import { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import type { Control } from "../../common/control.ts";
import { type Answer, bearerToken, type Call, json, type Route, record } from "../../common/http.ts";
import type { Accounts } from "./accounts.ts";

/** `marsh-talkative` talks up to the limit, and `marsh-flood` sends as fast as the connection allows. */
const MODELS = ["marsh-small", "marsh-talkative", "marsh-flood"];
/**
 * A larger max_tokens is cut to this rather than refused. At the limit, `flood` sends 200,000 ×
 * 1,024 = 204,800,000 bytes, and `talk` would take 200,000 × 30 ms, or 100 minutes.
 */
const TOKEN_LIMIT = 200_000;
const WORD_MS = 30;
/**
 * In cents, for each accepted request, however many tokens it asks for.
 */
const PRICES = { chat: 1, image: 4, video: 20 };
const VIDEO_MS = 3_000;

/** 32 by 32 pixels of meadow. */
const IMAGE =
  "iVBORw0KGgoAAAANSUhEUgAAACAAAAAgCAMAAABEpIrGAAAAHlBMVEUvXVA4YU9QbE9uek59gU6PiU2tl02/oEzRqEzmskzgS0vYAAAA1klEQVQ4y41MC5bEIAiLoqj3v/AC8dPO7jw3QhIgLXBFSgnJOR374Lg8kT8Y2SWnLb7P6XjYaEjR9HlvnJAvuAfEyNtIPo/CP0RElkbOOToLhMhH15lfrcBX/CtQ4m2NKlxJQZmQ+nBSZRlUeb9SarXyfDDqLxQPhDr+CLwBddaoScS0iqp+Pa1Mr6jifY4TYwEP0Nejj8kAvQBNm0nTpfqY+AfzjRtXpzaHMOjUr2Cg2yO1oN62t0D3ItqmvvboF1hgTHvU3BhcDIyQEQuKJyiuGBdcAz9B2BK2oNgt1gAAAABJRU5ErkJggg==";

const refuse = (status: number, code: string): Answer =>
  json({ error: { code, message: code, type: "invalid_request_error" } }, status);

interface Chat {
  readonly model: string;
  readonly question: string;
  readonly tokens: number;
  readonly isStreamed: boolean;
}

/**
 * Null for anything that can't be answered. Only the last message is looked at. A missing `stream`
 * means false and a missing `max_tokens` 300, but a value of the wrong type is refused. The test
 * `> 0` also turns NaN away.
 */
function parseChat(value: unknown): Chat | null {
  const { model, messages, stream = false, max_tokens = 300 } = record(value) ?? {};
  const last = Array.isArray(messages) ? record(messages.at(-1)) : null;
  if (typeof model !== "string" || !MODELS.includes(model) || typeof last?.content !== "string") return null;
  if (typeof stream !== "boolean" || typeof max_tokens !== "number" || !(max_tokens > 0)) return null;
  return { model, question: last.content, tokens: Math.min(max_tokens, TOKEN_LIMIT), isStreamed: stream };
}

/**
 * The split keeps the space at the end of each piece, so joined pieces give the sentence back.
 * "Hi" makes seven: "You ", "asked: ", "Hi ", "The ", "tide ", "will ", "tell.". With 300 tokens
 * `marsh-small` stops after these seven, and with 3 it says "You asked: Hi ". The other models
 * start over at "You " until the tokens are used up.
 */
function* words({ model, question, tokens }: Chat) {
  const answer = `You asked: ${question} The tide will tell.`.split(/(?<= )/);
  const isShort = model === "marsh-small";
  for (let count = 0; count < (isShort ? Math.min(answer.length, tokens) : tokens); count++) {
    yield answer[count % answer.length] ?? "";
  }
}

/**
 * The blank line ends an event. JSON.stringify escapes line breaks in the content, so a question
 * with several lines still fits on the one data line.
 */
function event(chat: Chat, content: string): string {
  const choice = { index: 0, delta: { content }, finish_reason: null };
  return `data: ${JSON.stringify({ object: "chat.completion.chunk", model: chat.model, choices: [choice] })}\n\n`;
}

const END = "data: [DONE]\n\n";

/** A kibibyte for each token. */
async function* flood(chat: Chat) {
  const block = 64;
  // The length of an event without content tells how many tildes fill it up to 1,024 characters.
  // All of them are ASCII, so that is also its length in bytes.
  const text = event(chat, "");
  const piece = event(chat, "~".repeat(1024 - text.length));
  const pieces = Buffer.from(piece.repeat(block));
  // One buffer of 64 events serves every round, and `subarray` cuts the last one to what is left.
  // 100 tokens give 65,536 bytes and then 36 × 1,024 = 36,864.
  for (let left = chat.tokens; left > 0; left -= block) yield pieces.subarray(0, left * 1024);
  yield END;
}

async function* talk(chat: Chat) {
  for (const word of words(chat)) {
    yield event(chat, word);
    await sleep(WORD_MS);
  }
  yield END;
}

export function modelRoutes(accounts: Accounts, control: Control): Route[] {
  /** A route for requests with an account's newest key. */
  const keyed = (
    method: string,
    path: string | RegExp,
    handle: (accountId: string, call: Call) => Answer | Promise<Answer>,
  ): Route => ({
    method,
    path,
    handle(call) {
      const accountId = accounts.keyOwner(bearerToken(call));
      // Noted before the key is judged, so a refused request shows up too, with null as its
      // account.
      control.note("model-request", { method, path: call.url.pathname, account: accountId });
      return accountId ? handle(accountId, call) : refuse(401, "invalid_api_key");
    },
  });
  const list = () => json({ object: "list", data: MODELS.map((id) => ({ id, object: "model" })) });

  /** Notes whether the whole answer was sent, or the listener went away. */
  async function* watched(source: AsyncIterable<string | Buffer>) {
    // Stays false when the source throws or the reader stops early. Both leave `yield*` without
    // reaching the next line, but still pass through `finally`.
    let isWhole = false;
    try {
      yield* source;
      isWhole = true;
    } finally {
      control.note("model-stream-ended", { whole: isWhole });
    }
  }

  return [
    keyed("GET", "/v1/models", list),
    keyed("GET", "/api/models", list),
    keyed("POST", "/v1/chat/completions", async (accountId, call) => {
      const chat = parseChat(await call.json());
      if (!chat) return refuse(400, "invalid_request");
      // Charged after parsing, so a malformed request costs nothing, and before the first word, so
      // a stream that is broken off costs the full price.
      accounts.spend(accountId, PRICES.chat);
      if (!chat.isStreamed) {
        const message = { role: "assistant", content: [...words(chat)].join("") };
        const choices = [{ index: 0, message, finish_reason: "stop" }];
        return json({ object: "chat.completion", model: chat.model, choices });
      }
      const source = chat.model === "marsh-flood" ? flood(chat) : talk(chat);
      return {
        status: 200,
        headers: { "content-type": "text/event-stream" },
        body: Readable.from(watched(source)),
      };
    }),
    keyed("POST", "/v1/images/generations", (accountId) => {
      accounts.spend(accountId, PRICES.image);
      return json({ created: Math.floor(Date.now() / 1_000), data: [{ b64_json: IMAGE }] });
    }),
    keyed("POST", "/v1/videos/generations", (accountId) => {
      accounts.spend(accountId, PRICES.video);
      return json({ id: accounts.startVideo(accountId), status: "queued" });
    }),
    keyed("GET", /^\/v1\/videos\/([\w.-]+)$/, (accountId, { parts: [id = ""] }) => {
      // Null for an unknown video as well as for one of another account, so both get the same 404.
      const age = accounts.videoAge(accountId, id);
      if (age === null) return refuse(404, "video_not_found");
      // No work goes on behind a video: its age alone decides. At 2,999 ms it is running, at 3,000
      // ms completed.
      return json({ id, status: age < VIDEO_MS ? "running" : "completed" });
    }),
  ];
}
