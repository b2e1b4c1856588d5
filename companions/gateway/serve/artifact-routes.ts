/** How the small Control UI and the tests make artifacts, and change a working copy as an agent would. */
import { type Answer, json, notFound, type Route, record } from "../../common/http.ts";
import { ARTIFACT_DEFAULTS, type ArtifactRequest, type Artifacts } from "./artifacts.ts";
import { fileAnswer } from "./static-files.ts";

const BASE = "/api/companion/artifacts";
const FILE = /^\/api\/companion\/artifacts\/([^/]+)\/(.+)$/;
const INVALID: Answer = json({ error: "invalid_request" }, 400);

/** Each member may be left out, and then comes from the example. */
function artifactRequest(value: unknown): ArtifactRequest | null {
  const body = record(value);
  if (!body) return null;
  const known = Object.entries(ARTIFACT_DEFAULTS);
  // A member passes only if its name is a default's name and its value has the same typeof. So
  // {"leaseSeconds": "900"} fails as a string against a number, and an unknown name fails whatever
  // it holds.
  const isKnown = ([name, member]: [string, unknown]) =>
    known.some(([key, usual]) => key === name && typeof usual === typeof member);
  if (!Object.entries(body).every(isKnown)) return null;
  // The spread replaces whole members, so files that are sent take the place of the example's and
  // are not merged with them. If they hold no index.html, the request must name its own
  // entrypoint, or create() turns it down.
  const request: ArtifactRequest = { ...ARTIFACT_DEFAULTS, ...body };
  // To typeof, null is an object too, so the check above does not settle the shape of files. Each
  // text is checked here because create() writes them to disk as they are.
  const texts = record(request.files);
  return texts && Object.values(texts).every((text) => typeof text === "string") ? request : null;
}

export function artifactRoutes(artifacts: Artifacts): Route[] {
  return [
    { method: "GET", path: BASE, handle: () => json(artifacts.list) },
    {
      method: "POST",
      path: BASE,
      async handle(call) {
        const request = artifactRequest(await call.json());
        // A malformed request and one that create() refuses both end as null, and so in the same
        // 400.
        const artifact = request && artifacts.create(request);
        return artifact ? json(artifact, 201) : INVALID;
      },
    },
    {
      method: "GET",
      path: FILE,
      handle({ parts: [id = "", path = ""] }) {
        const artifact = artifacts.find(id);
        // This reads the published files and not the working copy, so a change made through PUT
        // doesn't show here.
        return (artifact && fileAnswer(artifacts.publishedFiles(artifact), path)) ?? notFound();
      },
    },
    {
      method: "PUT",
      path: FILE,
      async handle(call) {
        const [id = "", path = ""] = call.parts;
        const artifact = artifacts.find(id);
        if (!artifact) return notFound();
        // The result is false when the artifact has no working copy or the path leads out of it.
        // Both give the 409 below.
        const isChanged = artifacts.change(artifact, decodeURIComponent(path), await call.body());
        return isChanged ? { status: 204 } : json({ error: "not_editable" }, 409);
      },
    },
  ];
}
