/**
 * A site to browse: what a browser has to cope with, as pages for people. Two servers show the same pages, so that each
 * has a stranger to put into its frames.
 */
import { Readable } from "node:stream";
import type { Control } from "../../common/control.ts";
import type { Answer, Call, Route } from "../../common/http.ts";
import { fileRoutes } from "./files.ts";
import { escaped, filled, message, page } from "./page.ts";
import advert from "./pages/advert.html";
import busy from "./pages/busy.html";
import dialogs from "./pages/dialogs.html";
import fields from "./pages/fields.html";
import files from "./pages/files.html";
import form from "./pages/form.html";
import frame from "./pages/frame.html";
import frames from "./pages/frames.html";
import hands from "./pages/hands.html";
import home from "./pages/home.html";
import leaving from "./pages/leaving.html";
import ledger from "./pages/ledger.html";
import living from "./pages/living.html";
import permissions from "./pages/permissions.html";
import popup from "./pages/popup.html";
import popups from "./pages/popups.html";
import reach from "./pages/reach.html";
import video from "./pages/video.html";
import waiting from "./pages/waiting.html";
import { shedRoutes } from "./shed.ts";
import style from "./site.css";

/**
 * The keys are the paths under which siteRoutes serves these templates with GET. Each is filled
 * with the neighbour's address and the url from the query; a placeholder without a value becomes
 * empty, such as the order that POST /popup fills in.
 */
const PAGES = {
  "/": home,
  "/busy": busy,
  "/dialogs": dialogs,
  "/fields": fields,
  "/files": files,
  "/form": form,
  "/frame": frame,
  "/frames": frames,
  "/hands": hands,
  "/leaving": leaving,
  "/ledger": ledger,
  "/living": living,
  "/permissions": permissions,
  "/popup": popup,
  "/popups": popups,
  "/reach": reach,
  "/video": video,
  "/waiting": waiting,
};

/**
 * The keys must agree with the numbers in the /status pattern below. A number added there but not
 * here would give a page with an empty title and text.
 */
const ABSENCES: Readonly<Record<string, readonly [title: string, text: string]>> = {
  404: ["Never was", "There has never been such a page."],
  410: ["Gone", "This page was here once. It will not come back."],
  500: ["Broken", "Something went wrong on our side."],
};

const OFFERS = ["wellingtons", "a kite", "two ducks", "sea salt"];
const ICON =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16"><rect width="16" height="16" rx="4" fill="#9b4a15"/><path d="M2 11q3-3 6 0t6 0" fill="none" stroke="#fff" stroke-width="2"/></svg>';

/** A document without a body of its own. */
const FRAMESET =
  '<!doctype html><title>From 1998</title><frameset cols="30%,*"><frame src="/frame"><frame src="/form"></frameset>';

const seeOther = (location: string): Answer => ({ status: 302, headers: { location } });
/**
 * The promise stays pending, so the request gets no answer from this handler.
 */
const never = () => new Promise<Answer>(() => {});

/**
 * The throw comes after the first piece has been handed over. Through Readable.from it becomes an
 * error of the stream, so the body ends in the middle of the heading.
 */
async function* half() {
  yield "<!doctype html><title>Half</title><h1>Half a page, and then ";
  throw new Error("This page breaks off.");
}

/** What a form sent, shown as it came: fields by name, files by name and size. */
async function received({ headers, body }: Call): Promise<[name: string, value: string][]> {
  // The parser of Response is borrowed for both URL-encoded and multipart forms. It needs the
  // original content type, because that holds the multipart boundary; with a missing or different
  // type formData rejects.
  const type = headers["content-type"] ?? "";
  const fields = await new Response(new Uint8Array(await body()), {
    headers: { "content-type": type },
  }).formData();
  // The result is a list of pairs and not an object, so fields that share a name are kept in the
  // order they were sent.
  return [...fields].map(([name, value]) => [
    name,
    typeof value === "string" ? value : `${value.name} (${value.size} bytes)`,
  ]);
}

/** The person who signed in: any name, with the same word as password. */
function memberName(authorization: string | undefined): string | null {
  // A missing header or another scheme leaves nothing to decode, and the empty text fails the next
  // pattern, which gives null.
  const [, encoded] = /^Basic (.+)$/i.exec(authorization ?? "") ?? [];
  // The name ends at the first colon, so a password may contain colons itself. The s flag lets the
  // dot match line breaks too.
  const [, name, password] =
    /^([^:]*):(.*)$/s.exec(Buffer.from(encoded ?? "", "base64").toString("utf8")) ?? [];
  // "Ada:Ada" gives "Ada" and "a:b" gives null. An empty name is refused even with an empty
  // password, as the empty string counts as false.
  return name && name === password ? name : null;
}

/** @param neighbour The other server's address. */
export function siteRoutes(neighbour: string, control: Control): Route[] {
  // Makes the routes for one server. Both the neighbour's address and the control are bound here,
  // and the shed's receipts belong to this list of routes.
  return [
    ...Object.entries(PAGES).map(
      ([path, content]): Route => ({
        method: "GET",
        path,
        // The url comes from the visitor's query. It is put in by filled, which escapes it, so it
        // can't add markup to the page.
        handle: ({ url }) => page(filled(content, { neighbour, url: url.searchParams.get("url") ?? "" })),
      }),
    ),
    ...fileRoutes,
    ...shedRoutes(control),
    {
      method: "GET",
      path: "/site.css",
      handle: () => ({ status: 200, headers: { "content-type": "text/css" }, body: style }),
    },
    {
      method: "GET",
      path: "/icon.svg",
      handle: () => ({ status: 200, headers: { "content-type": "image/svg+xml" }, body: ICON }),
    },
    {
      method: "POST",
      path: "/form",
      async handle(call) {
        const fields = await received(call);
        // The note holds an object, in which a repeated name keeps its last value. The table below
        // is made from the list and shows every pair.
        control.note("form", { fields: Object.fromEntries(fields) });
        const rows = fields.map(
          (cells) => `<tr>${cells.map((cell) => `<td>${escaped(cell)}</td>`).join("")}</tr>`,
        );
        return page(`<title>Thank you</title><h1>Thank you</h1><table>${rows.join("")}</table>`);
      },
    },
    {
      method: "POST",
      path: "/popup",
      async handle(call) {
        // The fields become one line, such as "size: 3, colour: red". It needs no escaping here,
        // because filled does that.
        const order = (await received(call)).map(([name, value]) => `${name}: ${value}`).join(", ");
        return page(filled(popup, { order }));
      },
    },
    {
      method: "GET",
      path: "/slow",
      async handle({ url }) {
        // Without the parameter the wait is 3 seconds. What is not a number becomes 0, and 120 is
        // the most: "abc" gives 0 and "500" gives 120.
        const seconds = Math.min(Number(url.searchParams.get("seconds") ?? 3) || 0, 120);
        await new Promise((resolve) => setTimeout(resolve, seconds * 1_000));
        return message("Here at last", `This took ${seconds} seconds.`);
      },
    },
    { method: "GET", path: "/never", handle: never },
    {
      method: "GET",
      path: "/old",
      // Sent without page(), whose head and content would otherwise stand before the frameset. A
      // frameset takes the place of the body.
      handle: () => ({ status: 200, headers: { "content-type": "text/html" }, body: FRAMESET }),
    },
    { method: "GET", path: "/advert/go", handle: () => seeOther(`/advert?${Date.now()}`) },
    {
      method: "GET",
      path: "/advert",
      // The offer depends on the clock alone: it changes every four seconds and starts over after
      // sixteen. At 10,000 ms the index is 2, "two ducks".
      handle: () =>
        page(filled(advert, { offer: OFFERS[Math.floor(Date.now() / 4_000) % OFFERS.length] ?? "" })),
    },
    {
      method: "GET",
      path: "/hop",
      // The page loads first and a second later moves on to an address that answers with a
      // download instead of another page.
      handle: () =>
        page('<title>One moment</title><meta http-equiv="refresh" content="1; url=/files/members.csv">'),
    },
    { method: "GET", path: "/redirect/loop", handle: () => seeOther("/redirect/loop") },
    { method: "GET", path: "/redirect/0", handle: () => message("Arrived", "That was the long way round.") },
    {
      method: "GET",
      path: /^\/redirect\/(\d{1,2})$/,
      // An odd number goes to the other server, an even one to a path on the same server: 3 leads
      // to the neighbour's 2, and 2 to 1 right here. The count ends at /redirect/0, which has its
      // own route above; this pattern fits 0 as well and would send it to -1.
      handle: ({ parts: [left] }) =>
        seeOther(`${Number(left) % 2 ? neighbour : ""}/redirect/${Number(left) - 1}`),
    },
    {
      method: "GET",
      path: /^\/status\/(404|410|500)$/,
      // The pattern lets through just the three numbers that ABSENCES knows. The number arrives as
      // text, which serves as the key, and is converted for the status of the answer.
      handle({ parts: [status = ""] }) {
        const [title = "", text = ""] = ABSENCES[status] ?? [];
        return message(title, text, Number(status));
      },
    },
    {
      method: "GET",
      path: "/cut",
      // The status says 200 although the body fails halfway, so a client learns of the trouble
      // from the broken connection and not from the status.
      handle: () => ({ status: 200, headers: { "content-type": "text/html" }, body: Readable.from(half()) }),
    },
    {
      method: "GET",
      path: "/private",
      handle({ headers }) {
        const name = memberName(headers.authorization);
        // The name is whatever the client sent; message escapes it for both title and heading.
        if (name) return message(`Good day, ${name}`, "Only members see this.");
        // The realm contains an apostrophe, a tag and an ampersand. A client that shows it has to
        // treat it as plain text. Without this header a browser would not ask for a name and
        // password.
        const realm = 'Basic realm="Members\' corner <b>& friends</b>", charset="UTF-8"';
        return message("Members only", "We don't know you.", 401, { "www-authenticate": realm });
      },
    },
  ];
}
