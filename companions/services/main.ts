/**
 * The outside services in one process. Prints one line of JSON with their addresses when they listen, and ends when its standard
 * input ends: the program that has started it is gone. Ctrl-C in a terminal is meant for the application.
 */
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { Server } from "node:net";
import { join } from "node:path";
import { Control } from "../common/control.ts";
import { type Route, respond } from "../common/http.ts";
import { accountRoutes } from "./account/account.ts";
import { prepareServices } from "./place.ts";
import { releaseRoutes } from "./releases/releases.ts";
import { siteRoutes } from "./site/site.ts";

const serve =
  (control: Control, routes: readonly Route[]): RequestListener =>
  (request, response) =>
    void respond(control, routes, request, response);

/** The services of an earlier start of the application may still have the port. It becomes free as soon as they end. */
async function listen(server: Server, address: string): Promise<void> {
  const port = Number(new URL(address).port);
  for (let tries = 1; ; tries++) {
    server.listen(port, "127.0.0.1");
    try {
      await once(server, "listening");
      return;
    } catch (error) {
      if (!(error instanceof Error && "code" in error && error.code === "EADDRINUSE")) throw error;
      // No failure: a second launch has ended long before this, and an application that runs beside the first can use the first
      // one's services.
      if (tries === 10) process.stderr.write(`services: waiting for port ${port}, which is in use\n`);
      await new Promise((resolve) => setTimeout(resolve, 500));
    }
  }
}

async function main(): Promise<void> {
  const directory = process.env.PELLOWMARSH_COMPANIONS;
  if (!directory) throw new Error("PELLOWMARSH_COMPANIONS must name a control directory.");
  process.on("SIGINT", () => {});
  process.stdin.resume().once("close", () => process.exit(0));
  const place = await prepareServices(directory);
  const site = new Control("site");
  const account = new Control("account");
  const releases = new Control("releases");
  const releaseList = join(directory, "services", "releases.json");
  const identity = { key: readFileSync(place.certificateKey), cert: readFileSync(place.certificate) };
  const accountFile = join(directory, "services", "accounts.json");
  await Promise.all([
    listen(createServer(serve(site, siteRoutes(place.neighbour, site))), place.site),
    listen(createServer(serve(site, siteRoutes(place.site, site))), place.neighbour),
    listen(createServer(serve(releases, releaseRoutes(place.releases, releaseList))), place.releases),
    listen(createSecureServer(identity, serve(account, accountRoutes(accountFile, account))), place.account),
  ]);
  const { certificateKey: _, ...addresses } = place;
  process.stdout.write(`${JSON.stringify(addresses)}\n`);
}

main().catch((error: unknown) => {
  process.stderr.write(`services: ${error instanceof Error ? error.message : "failed"}\n`);
  process.exit(1);
});
