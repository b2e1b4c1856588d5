/**
 * Where the services are found. Ports and certificate stay the same over restarts, because the shell files a sign-in
 * under the account service's address. They can be asked for before the services run.
 */
import { execFile } from "node:child_process";
import { randomInt } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { promisify } from "node:util";

export interface ServicePlace {
  /** The site to browse, and a second one, so that it can have frames and links to a stranger. */
  readonly site: string;
  readonly neighbour: string;
  readonly account: string;
  /** The release mirror is below `mirror`, the code host below `host`. */
  readonly releases: string;
  /** Clients of the account service have to trust this file. */
  readonly certificate: string;
  readonly certificateKey: string;
}

/** How many ports the services have, one after the other. One is left for a service to come. */
const PORTS = 5;

/** Finds, or makes at the first start, what has to be known before the services answer. */
export async function prepareServices(control: string): Promise<ServicePlace> {
  const directory = join(control, "services");
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const certificates = join(directory, "certificate");
  const [port] = await Promise.all([
    rememberedPort(join(directory, "port")),
    existsSync(certificates) ? null : makeCertificate(certificates),
  ]);
  return {
    site: siteAt(port),
    neighbour: `http://localhost:${port + 1}`,
    account: `https://localhost:${port + 2}`,
    releases: siteAt(port + 3),
    certificate: join(certificates, "certificate.pem"),
    certificateKey: join(certificates, "key.pem"),
  };
}

/** Where the site to browse is; null before its first start. */
export function siteAddress(control: string | undefined): string | null {
  const port = control && join(control, "services", "port");
  return port && existsSync(port) ? siteAt(Number(readFileSync(port, "utf8"))) : null;
}

const siteAt = (port: number) => `http://127.0.0.1:${port}`;

async function rememberedPort(path: string): Promise<number> {
  if (existsSync(path)) return Number(readFileSync(path, "utf8"));
  const port = await freePorts();
  const temporary = `${path}.${process.pid}.tmp`;
  writeFileSync(temporary, String(port), { mode: 0o600 });
  renameSync(temporary, path);
  return port;
}

/**
 * The first of the free ports. They lie below those that systems hand out by themselves, so that no other program gets them while
 * the services don't run, and above 10080, the last one that browsers refuse to open.
 */
async function freePorts(): Promise<number> {
  const first = 10_100 + PORTS * randomInt(2_000);
  const probes = Array.from({ length: PORTS }, (_, index) => {
    const probe = createServer().listen({ port: first + index, host: "127.0.0.1", exclusive: true });
    return once(probe, "listening").then(() => probe);
  });
  const results = await Promise.allSettled(probes);
  for (const result of results) if (result.status === "fulfilled") result.value.close();
  return results.every(({ status }) => status === "fulfilled") ? first : freePorts();
}

/** One certificate that is its own authority, for this computer's loopback names alone. */
async function makeCertificate(directory: string): Promise<void> {
  const made = mkdtempSync(`${directory}-`);
  const key = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes"];
  const names = ["-subj", "/CN=Pellowmarsh development services"];
  const more = ["-addext", "subjectAltName=DNS:localhost,IP:127.0.0.1", "-days", "3650"];
  const files = ["-keyout", join(made, "key.pem"), "-out", join(made, "certificate.pem")];
  try {
    await promisify(execFile)("openssl", ["req", "-x509", ...key, ...names, ...more, ...files]);
    renameSync(made, directory);
  } catch (error) {
    rmSync(made, { recursive: true, force: true });
    // Another start may have made the certificate first.
    if (!existsSync(directory)) throw error;
  }
}
