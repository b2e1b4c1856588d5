/** A model's streamed answer as the gateway gets it, beside the same directly at the account service. */
import { once } from "node:events";
import { readFileSync } from "node:fs";
import * as http from "node:http";
import * as https from "node:https";
import type { Services } from "../companions/services/testing.ts";
import type { Desk, RunningApplication } from "../e2e/running-application.ts";
import { allowSignIn, savedAccount } from "../e2e/sign-in.ts";

/**
 * Given to allowSignIn as the second argument; in seconds, so one hour.
 */
const LIFETIME_SECONDS = 3_600;

/** Asks for an answer of that many kibibytes. Tells when its first byte came, in milliseconds, and the rate in MB/s. */
export type AskModel = (kibibytes: number) => Promise<{ readonly first: number; readonly rate: number }>;

/** Signs in, and answers the ways to a model: directly, and through the application. */
export async function waysToModel(
  desk: Desk,
  services: Services,
  application: RunningApplication,
): Promise<readonly [AskModel, AskModel]> {
  const page = await application.controlUi();
  await page.run("pellowmarshDesktop.accountAction('login')");
  await allowSignIn(application, LIFETIME_SECONDS);

  // Linux only. This file holds the environment that the gateway was started with, as NAME=value
  // entries that each end in a NUL byte; what the process changes in itself later does not show
  // here.
  const environment = readFileSync(`/proc/${desk.gatewayPid()}/environ`, "utf8");
  // The name must stand at the start or right after a NUL, so a longer name with the same ending
  // does not match. A variable that is not set gives an empty string.
  const variable = (name: string) => new RegExp(`(?:^|\\0)${name}=([^\\0]*)`).exec(environment)?.[1] ?? "";
  const proxy = variable("PELLOWMARSH_DESKTOP_ACCOUNT_URL");
  const headers = { authorization: `Bearer ${variable("PELLOWMARSH_DESKTOP_ACCOUNT_TOKEN")}` };
  const { credential } = (await (await fetch(`${proxy}/state`, { headers })).json()) as {
    credential: string;
  };

  // Both agents keep their connection open between calls, so a later question can go without a new
  // handshake. The ca option replaces the usual list of authorities for this agent alone.
  const secure = new https.Agent({ keepAlive: true, ca: readFileSync(services.certificate) });
  const plain = new http.Agent({ keepAlive: true });
  // Must come after the sign-in, since both tokens are read once here and kept by the two
  // functions. In both requests the path from the options replaces the path of the URL.
  return [
    ask(savedAccount(desk).key?.secret, (options) =>
      https.request(services.account, { ...options, agent: secure }),
    ),
    ask(credential, (options) => http.request(proxy, { ...options, agent: plain })),
  ];
}

function ask(
  token: string | undefined,
  send: (options: http.RequestOptions) => http.ClientRequest,
): AskModel {
  return async (kibibytes) => {
    const messages = [{ role: "user", content: "Go on." }];
    const body = JSON.stringify({ model: "marsh-flood", stream: true, max_tokens: kibibytes, messages });
    const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
    // Taken before the request leaves, so both results include connecting, when no idle connection
    // is left to reuse.
    const startedAt = performance.now();
    const asked = send({ method: "POST", path: "/v1/chat/completions", headers }).end(body);
    const [answer] = (await once(asked, "response")) as [http.IncomingMessage];
    if (answer.statusCode !== 200) throw new Error(`The model answered ${answer.statusCode}.`);
    let first = 0;
    let bytes = 0;
    for await (const chunk of answer) {
      // Only the first chunk finds a zero here; later ones leave the time as it is.
      first ||= performance.now() - startedAt;
      bytes += chunk.length;
    }
    // One token must bring at least 1,024 bytes: 64 kibibytes ask for 64 tokens and need 65,536
    // bytes. More is fine, as the wrapping of the stream counts too.
    if (bytes < kibibytes * 1024) throw new Error("A part of the answer is missing.");
    // Bytes by 1,000 and by milliseconds make MB/s: 5,000,000 bytes in 100 ms are 50. The wait for
    // the first byte is part of that time.
    return { first, rate: bytes / 1e3 / (performance.now() - startedAt) };
  };
}
