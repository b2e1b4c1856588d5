const ROUTES = new Set([
  "GET /v1/models",
  "GET /api/models",
  "POST /v1/chat/completions",
  "POST /v1/images/generations",
  "POST /v1/videos/generations",
]);
const VIDEOS = "/v1/videos/";
const VIDEO_JOB_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/;

export function isVideoJobId(value: unknown): value is string {
  return typeof value === "string" && VIDEO_JOB_ID.test(value);
}

/** Whether the gateway may ask this of the account service. The target has to be exactly one of these, without a query. */
export function allowedModelRoute(method: string, target: string): boolean {
  return ROUTES.has(`${method} ${target}`) || videoJobOf(method, target) !== null;
}

/** The video whose state is asked for. */
export function videoJobOf(method: string, target: string): string | null {
  const id = method === "GET" && target.startsWith(VIDEOS) ? target.slice(VIDEOS.length) : null;
  return isVideoJobId(id) ? id : null;
}

export function createsVideo(method: string, target: string): boolean {
  return `${method} ${target}` === "POST /v1/videos/generations";
}
