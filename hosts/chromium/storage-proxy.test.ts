import { once } from "node:events";
import { get } from "node:http";
import { type AddressInfo, connect, createServer } from "node:net";
import { expect, it } from "vitest";
import { makeCertificate } from "./certificate.ts";
import { RequestRules } from "./request-rules.ts";
import { PROXY_USER, StorageProxy } from "./storage-proxy.ts";

/**
 * The proxy compares the whole header value, so user name and password here must match those that
 * `makeProxy` gives it, to the letter.
 */
const PASSWORD = Buffer.from(`${PROXY_USER}:password`).toString("base64");
const makeProxy = () => {
  const rules = new RequestRules({ log: () => {}, reasonFor: (_url, code) => code });
  return new StorageProxy(makeCertificate(), "password", rules);
};

it("says nothing of its own in a tunnel whose other end breaks off", async () => {
  const server = createServer((visitor) => {
    // The first data is the visitor's "hello", which the proxy holds back until its rules have
    // decided. The second is "go on", and the reset that follows reaches the proxy as an error on
    // its remote socket.
    visitor.once("data", () => {
      visitor.write("half");
      visitor.once("data", () => visitor.resetAndDestroy());
    });
  }).listen(0, "127.0.0.1");
  const proxy = makeProxy();
  await once(server, "listening");
  const client = connect(await proxy.port, "127.0.0.1");
  client.on("error", () => {});
  client.write(`CONNECT 127.0.0.1:${(server.address() as AddressInfo).port} HTTP/1.1\r\n`);
  client.write(`proxy-authorization: Basic ${PASSWORD}\r\n\r\n`);
  let received = "";
  client.on("data", (chunk) => {
    received += chunk;
    // The proxy judges a tunnel by its first words, so "hello" waits for the end of the 200
    // answer. The server is silent until then, so "half" can't arrive together with that answer.
    if (received.endsWith("\r\n\r\n")) client.write("hello");
    if (received.endsWith("half")) client.write("go on");
  });
  await new Promise((resolve) => client.once("close", resolve));
  proxy.close();
  server.close();
  // An exact comparison, since a status line added after "half" would reach the visitor as if the
  // server had said it.
  expect(received).toBe("HTTP/1.1 200 OK\r\n\r\nhalf");
});

it("lets nobody in who does not know its password, neither to the application nor to the network", async () => {
  const proxy = makeProxy();
  const asked: string[] = [];
  proxy.requests.listen(({ url }) => asked.push(url));
  proxy.serve("pellowmarsh-app", async () => new Response("secret"));
  const wrong = `proxy-authorization: Basic ${Buffer.from(`${PROXY_USER}:guess`).toString("base64")}\r\n`;
  // `CONNECT` and plain requests take different ways through the proxy, and each checks the
  // password for itself. The line break added on writing makes the empty line that ends the
  // headers.
  for (const words of [
    "CONNECT desktop.pellowmarsh-app.invalid:443 HTTP/1.1\r\n",
    `CONNECT desktop.pellowmarsh-app.invalid:443 HTTP/1.1\r\n${wrong}`,
    `GET http://127.0.0.1:1/ HTTP/1.1\r\nhost: 127.0.0.1\r\n${wrong}`,
  ]) {
    const client = connect(await proxy.port, "127.0.0.1");
    client.write(`${words}\r\n`);
    const [answer] = await once(client, "data");
    expect(String(answer)).toMatch(/^HTTP\/1.1 407 /);
    client.destroy();
  }
  expect(asked).toEqual([]);
  proxy.close();
});

it("lets no request out whose rule fails", async () => {
  const rules = new RequestRules({ log: () => {}, reasonFor: (_url, code) => code });
  rules.rules = {
    request: async () => {
      throw new Error("No.");
    },
  };
  expect(await rules.mayAsk(new URL("http://a.test/"), "GET")).toBe(false);
});

it("outlives a visitor that is refused and breaks off", async () => {
  const proxy = makeProxy();
  // An error without a listener would end this process. When the proxy answers the second visitor, it knows that the first one
  // has broken off.
  for (let visit = 1; visit <= 2; visit++) {
    const client = connect(await proxy.port, "127.0.0.1");
    client.write("CONNECT 127.0.0.1:1 HTTP/1.1\r\n\r\n");
    await once(client, "data");
    // A reset, unlike an ordinary end, raises an error on the proxy's socket.
    client.resetAndDestroy();
  }
  proxy.close();
});

it("leaves it to the browser which of two types it believes, and how it reads an umlaut", async () => {
  // The "ß" leaves as two bytes of UTF-8, and the proxy must pass on both unchanged.
  const answer = `HTTP/1.1 200 OK\r\ncontent-type: text/plain\r\ncontent-type: text/html\r\nlocation: /straße\r\n\r\n`;
  const server = createServer((visitor) => visitor.once("data", () => visitor.end(answer))).listen(
    0,
    "127.0.0.1",
  );
  await once(server, "listening");
  const proxy = makeProxy();
  const path = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const headers = { "proxy-authorization": `Basic ${PASSWORD}` };
  const [passed] = await once(get({ host: "127.0.0.1", port: await proxy.port, path, headers }), "response");
  // Node's plain `headers` keep only the first content type, so both arrive only because the proxy
  // takes them from `headersDistinct`.
  expect(passed.headersDistinct["content-type"]).toEqual(["text/plain", "text/html"]);
  // Node.js reads each byte as a letter.
  expect(Buffer.from(passed.headers.location, "latin1").toString()).toBe("/straße");
  passed.resume();
  proxy.close();
  server.close();
});

// The last column is the status that the visitor gets, or null when its request must fail. The
// trailer header is dropped on the way, so that answer stays a plain 200. Both 101 answers are
// refused by an error without a code, which `codeOf` turns into `ERR_INVALID_RESPONSE`.
it.each([
  ["a trailer that it does not send", "HTTP/1.1 200 OK\r\ntrailer: x\r\ncontent-length: 2\r\n\r\nok", 200],
  ["a status that does not exist", "HTTP/1.1 99 Odd\r\ncontent-length: 2\r\n\r\nok", null],
  ["a status with control characters", "HTTP/1.1 200 O\x01K\r\ncontent-length: 2\r\n\r\nok", null],
  ["another protocol that it does not name", "HTTP/1.1 101 Go\r\n\r\n", null],
  ["another protocol", "HTTP/1.1 101 Go\r\nconnection: upgrade\r\nupgrade: x\r\n\r\n", null],
])("outlives a server that answers with %s", async (_what, answer, status) => {
  const server = createServer((visitor) => {
    // The connection stays open after the answer, so only the content length of 2 tells where "ok"
    // ends.
    visitor.once("data", () => visitor.write(answer));
  }).listen(0, "127.0.0.1");
  const proxy = makeProxy();
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const headers = { "proxy-authorization": `Basic ${PASSWORD}` };
  const port = await proxy.port;
  const answered = await new Promise((resolve) => {
    get({ host: "127.0.0.1", port, path: url, headers }, (response) => {
      response.resume().once("end", () => resolve(response.statusCode));
    }).once("error", () => resolve(null));
  });
  // The proxy notes the failure before it destroys the response, so the reason is there once the
  // visitor sees its error.
  expect([answered, proxy.failureOf(url)]).toEqual([status, status ? null : "ERR_INVALID_RESPONSE"]);
  proxy.close();
  server.close();
});
