import { createHash } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { Storage, StorageRules } from "../../app/platform/storage.ts";
import type { HostUnderTest } from "./deeds.ts";
import { listen, PAGE } from "./kit.ts";

/** A web server of this computer, and a page of an opened storage that shows its first document. */
export async function openSite(
  host: HostUnderTest,
  name: string,
  rulesFor: (origin: string) => StorageRules,
  answer: (request: IncomingMessage, response: ServerResponse) => void = (_request, response) => {
    response.end("fine");
  },
) {
  const received: string[] = [];
  const server = createServer((request, response) => {
    received.push(request.url ?? "");
    if (request.url !== "/") return answer(request, response);
    response.writeHead(200, { "content-type": "text/html" }).end("<!doctype html><body>");
  });
  server.on("upgrade", (request, socket) => {
    received.push(request.url ?? "");
    const key = `${request.headers["sec-websocket-key"]}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`;
    const accept = createHash("sha1").update(key).digest("base64");
    const head = ["HTTP/1.1 101 Switching", "upgrade: websocket", "connection: upgrade"];
    socket.write(`${head.join("\r\n")}\r\nsec-websocket-accept: ${accept}\r\n\r\n`);
  });
  const origin = `http://127.0.0.1:${await listen(server)}`;
  const storage: Storage = host.platform.storages.openStorage(name);
  storage.setRules(rulesFor(origin));
  const { page } = host.platform.views.createView({ ...PAGE, storage });
  await page.load(`${origin}/`);
  return {
    origin,
    page,
    storage,
    received,
    close() {
      page.close({ askPage: false });
      server.closeAllConnections();
      server.close();
    },
  };
}
