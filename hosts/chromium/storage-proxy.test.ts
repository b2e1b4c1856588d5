import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { afterEach, expect, it } from "vitest";
import { makeCertificate } from "./certificate.ts";
import { StorageProxy } from "./storage-proxy.ts";

const closers: (() => void)[] = [];
afterEach(() => {
  for (const close of closers.splice(0)) close();
});

/** Everything that comes through a tunnel to a server which treats its visitor so. */
async function tunnelTo(serve: (visitor: Socket) => void): Promise<string> {
  const server = createServer((visitor) => visitor.once("data", () => serve(visitor)));
  const proxy = new StorageProxy(makeCertificate());
  closers.push(
    () => server.close(),
    () => proxy.close(),
  );
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const client = connect(await proxy.port, "127.0.0.1");
  client.write(`CONNECT 127.0.0.1:${(server.address() as AddressInfo).port} HTTP/1.1\r\n\r\n`);
  await once(client, "data");
  client.write("hello");
  let received = "";
  client
    .on("error", () => {})
    .on("data", (chunk) => {
      received += chunk;
      client.write("One more thing.");
    });
  await once(client, "close");
  return received;
}

it("says nothing of its own in a tunnel whose other end is gone before it has heard everything", async () => {
  const client = await tunnelTo((visitor) => visitor.write("goodbye", () => visitor.destroy()));
  expect(client).toBe("goodbye");
});

it("delivers an answer whole when the other end closes right after it", async () => {
  const answer = "x".repeat(5_000_000);
  expect((await tunnelTo((visitor) => visitor.end(answer))).length).toBe(answer.length);
});
