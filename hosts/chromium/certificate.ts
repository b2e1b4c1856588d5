import { createHash, createSign, generateKeyPairSync, X509Certificate } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";

export interface Certificate {
  readonly key: string;
  readonly cert: string;
  /** The browser knows the certificate by this alone: no name and no authority stand behind it. */
  readonly fingerprint: string;
}

const ECDSA_WITH_SHA256 = sequence(der(0x06, Buffer.from("2a8648ce3d040302", "hex")));

/** Makes a key and a certificate that live as long as this process: the browser trusts them by their fingerprint. */
export function makeCertificate(): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const publicBytes = publicKey.export({ type: "spki", format: "der" });
  const commonName = der(0x0c, Buffer.from("Pellowmarsh development host"));
  const name = sequence(der(0x31, sequence(der(0x06, Buffer.from("550403", "hex")), commonName)));
  const body = sequence(
    der(0x02, Buffer.from([1])),
    ECDSA_WITH_SHA256,
    name,
    sequence(der(0x17, Buffer.from("200101000000Z")), der(0x17, Buffer.from("491231235959Z"))),
    name,
    publicBytes,
  );
  const signature = createSign("sha256").update(body).sign(privateKey);
  const whole = sequence(body, ECDSA_WITH_SHA256, der(0x03, Buffer.concat([Buffer.from([0]), signature])));
  const lines = whole.toString("base64").replace(/.{64}/g, "$&\n");
  return {
    key: privateKey.export({ type: "pkcs8", format: "pem" }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${lines}\n-----END CERTIFICATE-----\n`,
    fingerprint: fingerprintOf(publicBytes),
  };
}

/**
 * The certificates of this computer's own servers that Node.js was told to trust: the browser has to trust them, too. It accepts
 * them at every site. So the authority of a company is left out, as any site on the net could send it along.
 */
export function trustedFingerprints(file = process.env.NODE_EXTRA_CA_CERTS): string[] {
  // Node.js goes on without a file that is missing, and says so itself.
  if (!file || !existsSync(file)) return [];
  const certificates = readFileSync(file, "utf8").match(
    /-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g,
  );
  return (certificates ?? [])
    .map((text) => new X509Certificate(text))
    .filter(({ subjectAltName }) => subjectAltName?.split(", ").includes("DNS:localhost"))
    .map(({ publicKey }) => fingerprintOf(publicKey.export({ type: "spki", format: "der" })));
}

function fingerprintOf(publicKey: Buffer): string {
  return createHash("sha256").update(publicKey).digest("base64");
}

function sequence(...parts: readonly Buffer[]): Buffer {
  return der(0x30, Buffer.concat(parts));
}

/** One value in the certificate's binary notation: its kind, its length and its bytes. */
function der(kind: number, bytes: Buffer): Buffer {
  const size = bytes.length;
  const length = size < 0x80 ? [size] : size < 0x100 ? [0x81, size] : [0x82, size >> 8, size & 0xff];
  return Buffer.concat([Buffer.from([kind, ...length]), bytes]);
}
