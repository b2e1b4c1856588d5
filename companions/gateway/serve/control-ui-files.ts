/** The Control UI's built files under the mount path, for browsers that open the gateway's own address. */
import { extname, join } from "node:path";
import { type Answer, notFound, type Route } from "../../common/http.ts";
import { fileAnswer } from "./static-files.ts";

const ENTRY = "desktop.html";

/** A mark with the image's own initial, for images that the built files do not hold. */
function drawnImage(name: string): Answer {
  const initial =
    name
      .replace(/[^a-z0-9]/gi, "")
      .charAt(0)
      .toUpperCase() || "P";
  const body = `<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64"><rect width="64" height="64" rx="14" fill="#456"/><text x="32" y="43" font-family="sans-serif" font-size="32" text-anchor="middle" fill="#fff">${initial}</text></svg>`;
  return { status: 200, headers: { "content-type": "image/svg+xml" }, body };
}

export function controlUiRoutes(mount: string, root: string | null): Route[] {
  const escaped = mount.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
  const image: Route["handle"] = ({ parts: [path = ""] }) => {
    const found = root && (fileAnswer(join(root, "static", "img"), path) ?? fileAnswer(root, path));
    if (found) return found;
    return path.endsWith(".svg") ? drawnImage(path.slice(path.lastIndexOf("/") + 1)) : notFound();
  };
  return [
    { method: "GET", path: new RegExp(`^${escaped}/static/img/(.+)$`), handle: image },
    // When the shell uses a gateway that it did not launch, its page asks without the mount path.
    { method: "GET", path: /^\/static\/img\/(.+)$/, handle: image },
    {
      method: "GET",
      // Mounted at the root, it still leaves the API alone.
      path: new RegExp(`^(?!/api/)${escaped}(?:/(.*))?$`),
      handle({ parts: [path = ""] }) {
        if (!root) return notFound();
        const isRoute = !path || !extname(path);
        return fileAnswer(root, isRoute ? ENTRY : path.replace(/^static\/dist\//, "")) ?? notFound();
      },
    },
  ];
}
