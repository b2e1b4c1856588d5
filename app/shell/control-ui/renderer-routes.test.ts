import { describe, expect, it } from "vitest";
import { isDesktopRendererDocumentUrl, isDesktopRendererUrl } from "../../core/renderer-address.ts";
import { resolveDesktopRendererFile, routeDesktopRendererRequest } from "./renderer-routes.ts";

const at = (path: string) => `pellowmarsh-app://desktop${path}`;

describe("the addresses of the Control UI", () => {
  it.each([
    [at("/"), true, true],
    [at("/chat/new?draft=1#top"), true, true],
    [at("/settings/models/"), true, true],
    [at("/settings/models/more"), true, false],
    [at("/sessions/abc"), true, false],
    [at("/api/system/status"), true, false],
    ["pellowmarsh-app://desktop.evil/chat", false, false],
    ["pellowmarsh-app://user@desktop/chat", false, false],
    ["pellowmarsh-app://desktop:8080/chat", false, false],
    ["https://desktop/chat", false, false],
    ["not an address", false, false],
  ])("%s", (address, isOurs, isDocument) => {
    expect([isDesktopRendererUrl(address), isDesktopRendererDocumentUrl(address)]).toEqual([
      isOurs,
      isDocument,
    ]);
  });
});

describe("routeDesktopRendererRequest", () => {
  const toGateway = (pathAndQuery: string) => ({ kind: "gateway", pathAndQuery });
  const toFile = (relativePath: string) => ({ kind: "file", relativePath });
  const spa = { kind: "spa", relativePath: "desktop.html" };
  const reject = { kind: "reject" };

  it.each([
    ["GET", "/sessions/abc?tab=2", "", spa],
    ["POST", "/chat", "", reject],
    ["DELETE", "/api/sessions/1?x=%2F", "", toGateway("/api/sessions/1?x=%2F")],
    ["GET", "/apiary", "", spa],
    ["GET", "/static/dist/app.js", "", toFile("app.js")],
    ["GET", "/assets/logo.png", "", toFile("assets/logo.png")],
    ["GET", "/assets/..%2Fsecret", "", reject],
    ["GET", "/assets/a%5Cb", "", reject],
    ["GET", "/assets/%00", "", reject],
    ["GET", "/assets/%zz", "", reject],
    ["get", "/static/img/a.png?v=1", "/control", toGateway("/control/static/img/a.png?v=1")],
    ["GET", "/static/img/a.png", "", toGateway("/static/img/a.png")],
    ["POST", "/static/img/a.png", "", reject],
    ["GET", "/static/img/a.png", "/a/../b", reject],
    ["GET", "/static/img/a.png", "/a?b", reject],
    ["GET", "/static/img/a.png", "//elsewhere", reject],
  ])("%s %s under '%s'", (method, path, basePath, route) => {
    expect(routeDesktopRendererRequest(at(path), method, basePath)).toEqual(route);
  });

  it("knows no other origin", () => {
    expect(routeDesktopRendererRequest("pellowmarsh-artifact://desktop/api/x")).toEqual(reject);
  });
});

it("never resolves a file outside its root", () => {
  expect(resolveDesktopRendererFile("/ui", "a/b.js")).toBe("/ui/a/b.js");
  expect(resolveDesktopRendererFile("/ui", "../ui-other/b.js")).toBeNull();
  expect(resolveDesktopRendererFile("/ui", "/etc/passwd")).toBeNull();
});
