import type { RequestKind, StorageRequest } from "../../app/platform/storage.ts";
import type { MemoryPage } from "./page.ts";
import type { World } from "./world.ts";

/**
 * A page asks a server, and its storage's rules see all of it: each redirect, questions for a password, the headers and
 * the end. Answers null when it came to nothing.
 */
export async function exchange(
  world: World,
  page: MemoryPage,
  url: string,
  kind: RequestKind = "xhr",
): Promise<Response | null> {
  const { storage } = page;
  const first: StorageRequest = {
    id: world.nextId(),
    url,
    method: "GET",
    kind,
    page,
    frame: page.topFrame,
  };
  for (let request = first; ; ) {
    if ((await storage.judge(request)) === "cancel") {
      storage.ended(request, "net::ERR_BLOCKED_BY_CLIENT");
      return null;
    }
    const response = await askServer(world, request, page);
    if (!response) {
      storage.ended(request, "net::ERR_FAILED");
      return null;
    }
    const { status, statusText, body } = response;
    const headers = storage.headersFor(request, status, response.headers);
    const answer = new Response(body, { status, statusText, headers });
    const next = answer.headers.get("location");
    if (next === null) {
      storage.ended(request, answer.status);
      return answer;
    }
    request = { ...request, url: new URL(next, request.url).href };
  }
}

/** Asks the server, and once more each time that it refuses the password and the rule has another. */
async function askServer(world: World, { url }: StorageRequest, page: MemoryPage): Promise<Response | null> {
  const { logins, rules } = page.storage;
  for (;;) {
    const { protocol, hostname: host, port, origin } = new URL(url);
    const realmOf = (response: Response) =>
      /^Basic realm="(.*)"/.exec(response.headers.get("www-authenticate") ?? "")?.[1];
    const known = logins.get(origin);
    const headers = new Headers(known === undefined ? [] : [["authorization", known]]);
    const request = new Request(url, { headers, redirect: "manual" });
    const response = await world.answers.fetch(request, page.storage).catch(() => null);
    const realm = response?.status === 401 ? realmOf(response) : undefined;
    if (!response || realm === undefined) return response;
    const login = await rules?.login?.({
      page,
      url,
      isProxy: false,
      scheme: "basic",
      host,
      port: Number(port) || (protocol === "https:" ? 443 : 80),
      realm,
    });
    if (!login) return response;
    logins.set(origin, `Basic ${Buffer.from(`${login.user}:${login.password}`).toString("base64")}`);
  }
}
