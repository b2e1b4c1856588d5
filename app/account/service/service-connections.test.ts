import { once } from "node:events";
import { createServer, type Server } from "node:http";
import { createServer as createSecureServer, get } from "node:https";
import { type AddressInfo, connect, type LookupFunction } from "node:net";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { makeCertificate } from "../../../hosts/chromium/certificate.ts";
import { ServiceConnections } from "./service-connections.ts";

const certificate = makeCertificate();
const service = createSecureServer(certificate, (_, response) => response.end());
const portOf = (server: Server) => (server.address() as AddressInfo).port;
const proxy = createServer().on("connect", ({ url }, client) => {
  client.write(`HTTP/1.1 200 ${url}\r\n\r\n`);
  client.pipe(connect(portOf(service), "127.0.0.1")).pipe(client);
});
let refusals = 0;
const proxyWithPassword = createServer().on("connect", (_, client) => {
  refusals++;
  client.end("HTTP/1.1 407 Who are you?\r\n\r\n");
});
const servers = [service, proxy, proxyWithPassword];

beforeAll(async () => {
  for (const server of servers) await once(server.listen(0, "127.0.0.1"), "listening");
});
afterAll(() => {
  for (const server of servers) server.close();
});

const readAuthorities = vi.fn(async () => [certificate.cert]);
/** The certificate tells no name. */
const anyName = { checkServerIdentity: () => undefined };

it("finds the proxy that works, and an authority that only the system knows, and remembers both", async () => {
  const proxies = [proxyWithPassword, proxy].map((server) => `http://127.0.0.1:${portOf(server)}`);
  const connections = new ServiceConnections({ proxiesTo: async () => proxies }, readAuthorities);
  const agent = connections.agent(anyName);
  for (const _ of [1, 2]) {
    const [{ statusCode }] = await once(get("https://service.invalid/", { agent }), "response");
    expect(statusCode).toBe(200);
  }
  expect(readAuthorities).toHaveBeenCalledOnce();
  expect(refusals).toBe(1);
  proxies.pop();
  await expect(once(get("https://service.invalid/", { agent }), "response")).rejects.toThrow("answers 407");
});

it("tries once more when none of the server's addresses has answered in time", async () => {
  const dead = ["127.0.0.2", "127.0.0.3"];
  const answers = [dead, ["127.0.0.1", ...dead]];
  const lookup: LookupFunction = (_name, _options, done) =>
    done(null, answers.shift()?.map((address) => ({ address, family: 4 })) ?? []);
  const connections = new ServiceConnections({ proxiesTo: async () => [null] }, readAuthorities);
  const agent = connections.agent({ ...anyName, ca: certificate.cert });
  const question = get(`https://service.invalid:${portOf(service)}/`, { agent, lookup });
  const [{ statusCode }] = await once(question, "response");
  expect(statusCode).toBe(200);
});
