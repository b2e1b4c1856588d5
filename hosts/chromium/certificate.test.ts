import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { makeCertificate, trustedFingerprints } from "./certificate.ts";

it("lets the browser trust no authority that a company has named, which any site could send along", () => {
  const folder = mkdtempSync(join(tmpdir(), "certificates-"));
  const file = join(folder, "company.pem");
  writeFileSync(file, makeCertificate().cert);
  expect(trustedFingerprints(file)).toEqual([]);
  rmSync(folder, { recursive: true });
});
