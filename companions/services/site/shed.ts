/** A tool shed that lends: an errand over several pages, with a search, a form in two parts, a question and a receipt. */
import { randomInt } from "node:crypto";
import type { Control } from "../../common/control.ts";
import { type Answer, type Call, notFound, type Route } from "../../common/http.ts";
import { attachment } from "./files.ts";
import { escaped, filled, page } from "./page.ts";
import borrow from "./pages/borrow.html";
import collect from "./pages/collect.html";
import shed from "./pages/shed.html";

/**
 * The keys are the ids in the addresses. They must keep to lower-case letters and hyphens, or the
 * pattern in shedRoutes won't match them.
 */
const TOOLS: Readonly<Record<string, readonly [name: string, text: string]>> = {
  "cordless-drill": ["Cordless drill", "Two batteries, one of them tired."],
  "hand-drill": ["Hand drill", "Makes no noise and small holes."],
  "long-ladder": ["Long ladder", "Seven metres. Bring a friend."],
  "tile-cutter": ["Tile cutter", "For straight lines only."],
  wheelbarrow: ["Wheelbarrow", "The wheel is new."],
};

/**
 * Reads a URL-encoded body. If a field comes twice, the last value wins.
 */
async function form(call: Call): Promise<Record<string, string>> {
  return Object.fromEntries(new URLSearchParams((await call.body()).toString("utf8")));
}

function search({ url }: Call): Answer {
  const q = url.searchParams.get("q") ?? "";
  // Name and text are searched as one string, without regard to case: "DRILL" finds two tools. An
  // empty query is part of any string and so lists the whole shed.
  const found = Object.entries(TOOLS).filter(([, words]) =>
    words.join(" ").toLowerCase().includes(q.toLowerCase()),
  );
  const items = found.map(
    ([id, [name, text]]) => `<dt><a href="/shed/${id}">${name}</a></dt><dd>${text}</dd>`,
  );
  return page(`${filled(shed, { q })}<dl>${items.join("") || "<dt>Nothing like that.</dt>"}</dl>`);
}

export function shedRoutes(control: Control): Route[] {
  // Receipts live in memory, for the routes made by this one call; another call starts with an
  // empty map and can't hand out these numbers.
  const receipts = new Map<string, string>();
  /** A page about one tool. */
  const about = (
    method: string,
    step: string,
    answer: (id: string, tool: string, call: Call) => Answer | Promise<Answer>,
  ): Route => ({
    method,
    path: new RegExp(`^/shed/([a-z-]+)${step}$`),
    handle(call) {
      const [id = ""] = call.parts;
      // An id that is not in the shed ends in notFound here, so the answer functions can count on
      // a tool that exists.
      const [tool] = TOOLS[id] ?? [];
      return tool ? answer(id, tool, call) : notFound();
    },
  });
  // The collect page spreads the sent fields first and id and tool after them, so that a form
  // field with one of these names can't replace what the address says.
  return [
    { method: "GET", path: "/shed", handle: search },
    {
      method: "GET",
      path: /^\/shed\/receipts\/(\d+)\.txt$/,
      handle({ parts: [number = ""] }) {
        const text = receipts.get(number);
        return text
          ? attachment(`receipt-${number}.txt`, text, { "content-type": "text/plain" })
          : notFound();
      },
    },
    about("GET", "", (id, tool) => {
      const text = TOOLS[id]?.[1];
      return page(
        `<title>${tool}</title><h1>${tool}</h1><p>${text}</p><p><a href="/shed/${id}/borrow">Borrow it</a></p>`,
      );
    }),
    about("GET", "/borrow", (id, tool) => page(filled(borrow, { id, tool }))),
    about("POST", "/collect", async (id, tool, call) =>
      page(filled(collect, { ...(await form(call)), id, tool })),
    ),
    about("POST", "/receipt", async (id, tool, call) => {
      const { name = "", from = "", days = "", place = "", word = "" } = await form(call);
      // The upper bound is exclusive, so numbers run from 1000 to 9999. A number drawn again
      // replaces the earlier receipt.
      const number = String(randomInt(1_000, 10_000));
      const text = `${tool}, lent to ${name} from ${from} for ${days} days, ${place}. The word is “${word}”.`;
      // The receipt keeps the words as they were sent, since it goes out as plain text. For the
      // HTML page below the same text has to be escaped.
      receipts.set(number, `Receipt ${number}\n${text}\n`);
      control.note("borrowed", { number, tool: id, name, from, days, place, word });
      const title = `Receipt ${number}`;
      const link = `<a href="/shed/receipts/${number}.txt">Download the receipt</a>`;
      return page(`<title>${title}</title><h1>${title}</h1><p>${escaped(text)}</p><p>${link}</p>`);
    }),
  ];
}
