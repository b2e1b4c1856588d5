/** Files to download and to read, good ones and bad ones. */
import { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import type { Answer, Call, Route } from "../../common/http.ts";
import clip from "./clip.webm";

const MEGABYTE = 1024 * 1024;

/**
 * Gives the download two names: a plain ASCII one, and the full one percent-encoded as UTF-8 for
 * clients that know filename*. The caller's headers are spread last, so a given content-type
 * replaces the general one.
 */
export function attachment(name: string, body: Answer["body"], headers: Answer["headers"] = {}): Answer {
  // A quote or backslash would upset the quoted string, so both become underscores, like whatever
  // is not printable ASCII: "März – 100 %.txt" turns into "M_rz _ 100 %.txt". Dots and slashes
  // pass unchanged.
  const plain = name.replace(/[^ -~]|["\\]/g, "_");
  const disposition = `attachment; filename="${plain}"; filename*=UTF-8''${encodeURIComponent(name)}`;
  return {
    status: 200,
    headers: { "content-type": "application/octet-stream", "content-disposition": disposition, ...headers },
    body,
  };
}

/** So many bytes at this rate; then the end, or a broken connection. */
async function* slowBytes(size: number, bytesPerSecond: number, breaksOff = false) {
  // A twentieth of a second's bytes, as the loop sleeps 50 ms after each piece. At 2 MiB per
  // second a piece has 104,858 bytes, so 20 MiB take 200 pieces and about ten seconds.
  const piece = Buffer.alloc(Math.ceil(bytesPerSecond / 20), "saltmeadow ");
  for (let left = size; left > 0; left -= piece.length) {
    // subarray stops at the end of the piece, so just the last one can be cut short. An infinite
    // size stays infinite whatever is taken off, and that loop has no end.
    yield piece.subarray(0, left);
    await sleep(50);
  }
  if (breaksOff) throw new Error("This file breaks off.");
}

/** A document of one page with a few lines of text. */
function makePdf(lines: readonly string[]): Buffer {
  const shown = lines.map((line) => `(${line.replace(/[\\()]/g, "\\$&")}) Tj T*`).join(" ");
  const content = `BT /F1 18 Tf 28 TL 72 740 Td ${shown} ET`;
  const objects = [
    "<</Type/Catalog/Pages 2 0 R>>",
    "<</Type/Pages/Kids[3 0 R]/Count 1>>",
    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>",
    `<</Length ${content.length}>>stream\n${content}\nendstream`,
    "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
  ];
  let text = "%PDF-1.4\n";
  const places = objects.map((object, index) => {
    // The xref table needs byte offsets. Characters can be counted instead because the text is
    // written as latin1, one byte each; the first object lies at 9. An entry must be exactly 20
    // bytes long, hence the padding and the space before its newline.
    const place = text.length;
    text += `${index + 1} 0 obj${object}endobj\n`;
    return `${String(place).padStart(10, "0")} 00000 n \n`;
  });
  const size = objects.length + 1;
  const table = `xref\n0 ${size}\n0000000000 65535 f \n${places.join("")}`;
  return Buffer.from(
    `${text}${table}trailer<</Size ${size}/Root 1 0 R>>\nstartxref\n${text.length}\n%%EOF\n`,
    "latin1",
  );
}

/** Answers parts of the video too, as players ask for them. */
function video({ headers }: Call): Answer {
  // Other forms, such as "bytes=-500" or several ranges, don't match and get the whole clip with
  // 200.
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(headers.range ?? "") ?? [];
  const type = { "content-type": "video/webm", "accept-ranges": "bytes" };
  if (from === undefined) return { status: 200, headers: type, body: clip };
  const first = Number(from);
  // Both ends are inclusive. In a clip of 1,000 bytes "bytes=900-" means 900 to 999, while
  // "bytes=1000-" starts behind the last byte and gets 416.
  const last = Math.min(to ? Number(to) : clip.length, clip.length - 1);
  if (first > last) return { status: 416, headers: { "content-range": `bytes */${clip.length}` } };
  return {
    status: 206,
    headers: { ...type, "content-range": `bytes ${first}-${last}/${clip.length}` },
    body: clip.subarray(first, last + 1),
  };
}

export const fileRoutes: readonly Route[] = [
  { method: "GET", path: "/clip.webm", handle: video },
  {
    method: "GET",
    path: "/files/members.csv",
    handle: () =>
      attachment("members.csv", "name,since\nAnnika,2019\nTariq,2021\n", { "content-type": "text/csv" }),
  },
  {
    method: "GET",
    path: "/files/photos.zip",
    handle: () =>
      attachment("photos.zip", Readable.from(slowBytes(20 * MEGABYTE, 2 * MEGABYTE)), {
        "content-length": 20 * MEGABYTE,
      }),
  },
  {
    method: "GET",
    path: "/files/endless.bin",
    handle: () => attachment("endless.bin", Readable.from(slowBytes(Number.POSITIVE_INFINITY, 20_000))),
  },
  {
    method: "GET",
    path: "/files/broken.zip",
    // The stream fails after 1 MiB although the header promises 2, so a client can tell that the
    // file is incomplete.
    handle: () =>
      attachment("broken.zip", Readable.from(slowBytes(MEGABYTE, 2 * MEGABYTE, true)), {
        "content-length": 2 * MEGABYTE,
      }),
  },
  {
    method: "GET",
    path: "/files/named",
    handle: () => attachment("Übersicht für März – 100 %.txt", "Nothing to see.\n"),
  },
  {
    method: "GET",
    path: "/files/escape",
    handle: () => attachment("../../../escape.sh", "echo out\n"),
  },
  {
    method: "GET",
    path: "/files/guide.pdf",
    handle: () => ({
      status: 200,
      headers: { "content-type": "application/pdf" },
      body: makePdf(["A guide to Saltmeadow", "", "Come at low tide.", "Mind the geese."]),
    }),
  },
];
