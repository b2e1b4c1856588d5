/**
 * Preview leases: whoever holds one may look at an artifact for a while, at an address that nobody else knows. A lease
 * belongs to the conversation that asked for it.
 */
import { randomBytes } from "node:crypto";
import type { Control } from "../../common/control.ts";
import { type Answer, type Call, json, type Route, record } from "../../common/http.ts";
import { type Artifact, type Artifacts, listFiles } from "./artifacts.ts";
import { fileBelow } from "./static-files.ts";

export interface PreviewLease {
  readonly id: string;
  /** The first part of its address. */
  readonly host: string;
  readonly scope: string;
  readonly artifact: Artifact;
  /** The files that it shows. */
  readonly root: string;
  /** Whether these may still change. */
  readonly isWorking: boolean;
  expiresAt: number;
}

const problem = (status: number, code: string, detail: string): Answer => json({ code, detail }, status);
const INVALID = problem(400, "INVALID_PREVIEW_REQUEST", "The preview request is invalid.");
const UNKNOWN_LEASE = problem(404, "PREVIEW_LEASE_NOT_FOUND", "There is no such preview lease.");
const EXPIRED = problem(410, "PREVIEW_LEASE_EXPIRED", "The preview lease has expired.");
const REQUEST_KEYS = ["version", "mode", "client", "pagePath", "snapshot"];

export class PreviewLeases {
  readonly #leases = new Map<string, PreviewLease>();
  readonly #artifacts: Artifacts;
  readonly #control: Control;
  /** The port of the preview server. */
  readonly #port: () => number;

  constructor(artifacts: Artifacts, control: Control, port: () => number) {
    this.#artifacts = artifacts;
    this.#control = control;
    this.#port = port;
  }

  /** The lease behind an address, while it lives. */
  at(host: string): PreviewLease | null {
    const lease = [...this.#leases.values()].find((one) => one.host === host);
    return lease && lease.expiresAt > Date.now() ? lease : null;
  }

  get routes(): Route[] {
    return [
      {
        method: "POST",
        path: /^\/api\/v1\/artifacts\/([^/]+)\/preview-leases$/,
        handle: (call) => this.#create(call),
      },
      {
        method: "POST",
        path: /^\/api\/v1\/artifact-preview-leases\/([^/]+)\/renew$/,
        handle: (call) => this.#renew(call),
      },
      {
        method: "DELETE",
        path: /^\/api\/v1\/artifact-preview-leases\/([^/]+)$/,
        handle: (call) => this.#delete(call),
      },
    ];
  }

  async #create(call: Call): Promise<Answer> {
    const scope = scopeOf(call);
    const body = record(await call.json());
    if (!scope || !body || Object.keys(body).some((key) => !REQUEST_KEYS.includes(key))) return INVALID;
    const { version, mode, client, pagePath, snapshot = false } = body;
    if (version !== 1 || client !== "desktop" || (mode !== "full" && mode !== "offline")) return INVALID;
    if (typeof snapshot !== "boolean" || !["undefined", "string"].includes(typeof pagePath)) return INVALID;
    const artifact = this.#artifacts.find(part(call));
    if (!artifact) return problem(404, "ARTIFACT_NOT_FOUND", "There is no such artifact.");

    const { document } = artifact;
    const isWorking =
      document !== null && !snapshot && call.headers["x-pellowmarsh-preview-working-document"] === "1";
    const root = isWorking ? document.directory : this.#artifacts.publishedFiles(artifact);
    const page = typeof pagePath === "string" ? pagePath : artifact.entrypoint;
    if (!fileBelow(root, page))
      return problem(404, "PREVIEW_PAGE_NOT_FOUND", "The artifact has no such page.");
    const lease: PreviewLease = {
      id: `apl-${randomBytes(16).toString("hex")}`,
      host: `p-${randomBytes(16).toString("hex")}`,
      scope,
      artifact,
      root,
      isWorking,
      expiresAt: Date.now() + artifact.leaseSeconds * 1_000,
    };
    this.#leases.set(lease.id, lease);
    this.#control.note("lease-made", { lease: lease.id, artifact: artifact.id, scope, mode });
    const files = listFiles(root);
    const origin = `http://${lease.host}.localhost:${this.#port()}`;
    const isBundle = files.count > 1;
    return json(
      {
        version: 1,
        lease_id: lease.id,
        effective_mode: mode,
        launch_url: `${origin}/${page.split("/").map(encodeURIComponent).join("/")}`,
        entrypoint: artifact.entrypoint,
        ...(pagePath === undefined ? {} : { page_path: pagePath }),
        expires_at: new Date(lease.expiresAt).toISOString(),
        preview_origin: origin,
        idle_timeout_seconds: artifact.leaseSeconds,
        source: {
          kind: isBundle ? "bundle" : "single_file",
          collection_status: isBundle ? "complete" : "not_applicable",
          file_count: files.count,
          total_bytes: files.bytes,
          warning_codes: [],
        },
        ...(snapshot ? { snapshot: true } : {}),
        ...(isWorking ? { workingDocumentId: document.id } : {}),
      },
      201,
    );
  }

  #renew(call: Call): Answer {
    const lease = this.#owned(call);
    if (!lease) return UNKNOWN_LEASE;
    if (lease.expiresAt <= Date.now()) return EXPIRED;
    lease.expiresAt = Date.now() + lease.artifact.leaseSeconds * 1_000;
    this.#control.note("lease-renewed", { lease: lease.id });
    return json({ version: 1, lease_id: lease.id, expires_at: new Date(lease.expiresAt).toISOString() });
  }

  #delete(call: Call): Answer {
    const lease = this.#owned(call);
    if (!lease) return UNKNOWN_LEASE;
    this.#leases.delete(lease.id);
    this.#control.note("lease-deleted", { lease: lease.id });
    return { status: 204 };
  }

  /** The lease that a request names, when it comes from the same conversation. */
  #owned(call: Call): PreviewLease | null {
    const lease = this.#leases.get(part(call));
    return lease && lease.scope === scopeOf(call) ? lease : null;
  }
}

function part({ parts: [encoded = ""] }: Call): string {
  try {
    return decodeURIComponent(encoded);
  } catch {
    return "";
  }
}

function scopeOf({ headers }: Call): string {
  return String(headers["x-pellowmarsh-session-key"] ?? "");
}
