/*
 * Turns what the browser reports over a page's sessions into calls on the page's own parts, and
 * does the same for messages from the host's script in a document. The session watchers only
 * register listeners; the state lives in the page, its frames, its history and its navigations,
 * which find frames by frame id and loads by loader id. Frame events settle the history first and
 * then update the frame, and news that a listener may act on waits in history.whenKnown. Console
 * output and script messages take separate paths and end in events raised on the page or calls to
 * its services.
 */
import type { Plain } from "../../app/platform/events.ts";
import type { ConsoleMessage } from "../../app/platform/pages.ts";
import { refused } from "../common/asking.ts";
import { zoomStep } from "../common/zoom.ts";
import { sendKey } from "./input.ts";
import { codeIn } from "./load-errors.ts";
import type { ChromiumPage } from "./page.ts";
import { chooseFiles } from "./page-files.ts";
import { pathOf } from "./page-objects.ts";
import type { HostContext } from "./page-target.ts";
import { addressToShell, toShellForm } from "./private-addresses.ts";
import type { Session } from "./protocol.ts";
import type { FromPage } from "./wire.ts";

/**
 * Covers the names of both console calls and log entries. A name that is missing here, such as
 * "log", becomes "info" in watchConsole.
 */
const LEVELS: Readonly<Record<string, ConsoleMessage["level"]>> = {
  debug: "debug",
  verbose: "debug",
  warning: "warning",
  error: "error",
  assert: "error",
};

/** Keeps a page's record up to date with what the browser reports, for the page itself or one of its frames. */
export function watchSession(page: ChromiumPage, session: Session): void {
  watchFrames(page, session);
  watchNavigations(page, session);
  // An id such as "4120.37" gives 4120. One of another form gives 0, which ||= takes as still
  // unknown, so the next request is tried; once a number is found, it stays.
  session.on("Network.requestWillBeSent", ({ requestId, request: { url, method } }) => {
    // The browser builds these ids from the renderer's process id.
    page.processId ||= Number(/^(\d+)\.\d+$/.exec(requestId)?.[1] ?? 0);
    page.storage.sent(addressToShell(url), method);
  });
  followRequests(page, session);
  session.on("Page.javascriptDialogOpening", (dialog) => page.dialogs.opened(session, dialog));
  session.on("Page.javascriptDialogClosed", ({ result }) => page.dialogs.closed(result));
  session.on("Page.windowOpen", ({ url, userGesture }) => page.popups.asked(url, userGesture));
  watchConsole(page, session);
  if (page.place.kind === "view") chooseFiles(page, session);
}

function watchFrames(page: ChromiumPage, session: Session): void {
  const { navigations, guard, history, services } = page;
  const { frames } = services;
  session.on("Page.frameAttached", ({ frameId, parentFrameId }) =>
    frames.add(frameId, page, frames.find(parentFrameId)),
  );
  session.on("Page.frameDetached", ({ frameId, reason }) => {
    const frame = frames.find(frameId);
    // A frame that moves to another process is still the same frame.
    if (!frame || reason === "swap") return;
    // Loads and the loading mark are cleared while the frame is still registered. After
    // frames.remove, a late stop event would no longer find the frame, and its steps would stay
    // open.
    page.forgetLoadsIn(frame);
    page.setLoading(frameId, false);
    frames.remove(frame);
    page.storage.permissions.left(frame);
  });
  session.on("Target.attachedToTarget", ({ sessionId, targetInfo: { targetId }, waitingForDebugger }) => {
    guard.hasOwnSession(sessionId, targetId);
    if (waitingForDebugger) return;
    // The browser doesn't hold a frame that has come together with the page around it. Such a frame may have stopped loading
    // before the host listens.
    const inner = session.other(sessionId);
    // The target's id serves as the frame's id here, as it does for a frame in another process.
    // Only "complete" clears the mark; with any other value, Page.frameStoppedLoading has still to
    // come. A failed command is ignored, since the frame may be gone by then.
    inner
      .send("Page.enable")
      .then(() => inner.send("Runtime.evaluate", { expression: "document.readyState" }))
      .then(
        ({ result }) => result.value === "complete" && page.setLoading(targetId, false),
        () => {},
      );
  });
  session.on("Page.documentOpened", ({ frame: { id } }) => page.target.tell(id, { kind: "written" }));
  // Marks the loads of this frame as shown, which navigations.stopped demands before it ends one.
  // A load that starts after this event stays unmarked, and so survives the late stop of the load
  // before it.
  session.on("Page.frameStartedLoading", ({ frameId }) => {
    const frame = frames.find(frameId);
    history.settle();
    if (frame) navigations.loading(frame);
    page.setLoading(frameId, true);
  });
  session.on("Page.frameStoppedLoading", ({ frameId }) => {
    const frame = frames.find(frameId);
    if (frame) guard.settled(frame);
    // Ends every shown load of the frame that is still open, with its kept code or else
    // ERR_ABORTED. The failure is told before the loading mark goes, and both wait for the
    // history, as a listener may go back at once.
    history.whenKnown(() => {
      if (frame) navigations.stopped(frame);
      page.setLoading(frameId, false);
    });
  });
}

function watchNavigations(page: ChromiumPage, session: Session): void {
  const { navigations, guard, history, services } = page;
  const { frames } = services;
  // A click that loads in the same tab goes to the guard, one for a new tab or window to the
  // popups. Other dispositions, such as a download, are passed over.
  session.on("Page.frameRequestedNavigation", ({ frameId, url, disposition }) => {
    const frame = frames.find(frameId);
    if (frame && disposition === "currentTab") guard.requested(frame, url, session.id);
    else if (frame && /^new(Tab|Window)$/.test(disposition)) page.popups.sent(frame, url);
  });
  session.on("Page.frameStartedNavigating", ({ frameId, url, loaderId, navigationType }) => {
    const frame = frames.find(frameId);
    // The application learns of a step within the document when it is done.
    if (!frame || /same.?document/i.test(navigationType)) return;
    // Must come before navigations.started, which hands this frame to its listener at once.
    frame.navigationType = navigationType;
    history.settle();
    guard.started(frame);
    navigations.started(loaderId, addressToShell(url), frame);
    // While a page answers nothing yet, the browser doesn't tell that it is loading.
    if (page.isWaiting) page.setLoading(frameId, true);
  });
  // The address comes without its fragment, so "/a" and "#b" are joined to "/a#b". With
  // unreachableUrl set, the document is the browser's own error page and the load counts as
  // failed.
  session.on("Page.frameNavigated", ({ frame: shown }) => {
    const { id, parentId, loaderId, url, urlFragment = "", unreachableUrl } = shown;
    const frame = frames.find(id) ?? frames.add(id, page, frames.find(parentId));
    history.settle();
    page.forgetLoadsIn(frame);
    // The frame is brought up to date before tell runs, because navigations.committed reports
    // frame.url and not an address of its own.
    frame.moveTo(url + urlFragment);
    frame.loaderId = loaderId;
    frame.pressedAt = Number.NEGATIVE_INFINITY;
    guard.settled(frame);
    page.storage.permissions.left(frame);
    // After a failure the history gets the address that was asked for, while the frame has moved
    // to the error page.
    if (!frame.parent) history.moved(unreachableUrl ?? url + urlFragment);
    const tell = () => navigations.committed(loaderId, frame, unreachableUrl ?? null);
    // A listener that hears of the failure may want to go back.
    if (unreachableUrl !== undefined && !frame.parent) history.whenKnown(tell);
    else tell();
  });
  session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
    const frame = frames.find(frameId);
    if (!frame) return;
    frame.moveTo(url);
    // Copied now, since the frame may have moved on by the time the history is known. Both events
    // then name the address of this step.
    const step = { url: frame.url, isTopFrame: !frame.parent };
    history.settle();
    if (!frame.parent) history.moved(url);
    history.whenKnown(() => {
      page.navigationStarted.raise({ ...step, sameDocument: true });
      page.navigatedInPage.raise(step);
    });
  });
  // For a document, the browser uses the loader id as request id, so it leads straight to the
  // step. Other types are left out, as their status says nothing about the load.
  session.on("Network.responseReceived", ({ requestId, type, response }) => {
    if (type === "Document") navigations.answered(requestId, response.status);
  });
  // Needs no check of the type: the id of a failed image or script belongs to no step, and
  // navigations.failed returns at once.
  session.on("Network.loadingFailed", ({ requestId, errorText }) =>
    navigations.failed(requestId, codeIn(errorText)),
  );
}

/** A worker has requests too, and a session of its own that tells of them. */
export function followRequests(page: ChromiumPage, session: Session): void {
  const { requests } = page.storage;
  session.on("Network.loadingFinished", ({ requestId }) => requests.ended(requestId, null));
  session.on("Network.loadingFailed", ({ requestId, errorText }) =>
    requests.ended(requestId, codeIn(errorText)),
  );
  session.on("Network.webSocketCreated", ({ url }) => requests.sockets.add(url, page));
}

/** Only the page's own session tells these two; frames in other processes have their own. */
export function watchTopSession(page: ChromiumPage, session: Session): void {
  // The application hears nothing of the browser's own page, which comes in place of one that failed.
  const showsError = () => page.url.startsWith("chrome-error:");
  session.on("Page.domContentEventFired", () => {
    if (!showsError()) page.documentReady.raise();
  });
  // navigations.loaded tells of a finished load before it looks at any step, so the error page has
  // to be kept away from it here.
  session.on("Page.loadEventFired", () => {
    if (page.place.kind === "window") page.beAsked();
    if (!showsError()) page.navigations.loaded();
  });
}

function watchConsole(page: ChromiumPage, session: Session): void {
  // Context ids are distinct only within one session, hence a map for each. It is emptied with the
  // contexts, or a reused id could name the wrong frame.
  const contexts = new Map<number, string>();
  session.on("Runtime.executionContextCreated", ({ context: { id, auxData } }) => {
    if (auxData?.frameId) contexts.set(id, auxData.frameId);
  });
  session.on("Runtime.executionContextsCleared", () => contexts.clear());
  // Without a context id, as with log entries, the message is put down to the top frame. An id
  // that is not in the map does not fall back to it.
  const tell = (level: string, text: string, url: string | undefined, line: number, contextId?: number) =>
    page.consoleMessage.raise({
      level: LEVELS[level] ?? "info",
      text: toShellForm(text),
      source: addressToShell(url ?? ""),
      line,
      frame: contextId === undefined ? page.topFrame : page.services.frames.find(contexts.get(contextId)),
    });

  // Strings carry only a value, objects a description: "a", 1 and {} give "a 1 Object". Lines
  // count from zero in the stack, so 4 becomes 5, and a call without a stack gets -1 + 1 = 0.
  session.on("Runtime.consoleAPICalled", ({ type, args, stackTrace, executionContextId }) => {
    const [place] = stackTrace?.callFrames ?? [];
    const text = args.map(({ value, description }) => description ?? String(value)).join(" ");
    tell(type, text, place?.url, (place?.lineNumber ?? -1) + 1, executionContextId);
  });
  session.on("Runtime.exceptionThrown", ({ exceptionDetails: details }) => {
    const text = details.exception?.description ?? "";
    tell(
      "error",
      `${details.text} ${text}`.trim(),
      details.url,
      details.lineNumber + 1,
      details.executionContextId,
    );
  });
  session.on("Log.entryAdded", ({ entry: { level, text, url, lineNumber } }) =>
    tell(level, text, url, lineNumber ?? 0),
  );
}

/** Takes what the host's script in a document reports. It has been text on the way, so it is plain data. */
export function receiveFromPage(
  page: ChromiumPage,
  message: FromPage,
  context: HostContext,
  rest: Promise<unknown> | null,
): void {
  // The frame may be unknown by now, for instance when it was removed while the message was on its
  // way. Branches that can't do without it check first; the others pass on what was found.
  const { services, target } = page;
  const frame = services.frames.find(context.frameId);
  if (message.kind === "request") {
    const { id, operation } = message;
    // Wrapped in a function so that the operation starts only after rest has settled. If rest
    // fails, the operation never runs and the page gets the failure under the same id.
    const answer = () => services.bridge.answer(operation, { page, frame }, message.arguments as Plain[]);
    (rest ? rest.then(answer) : answer())
      .then((value) => target.tellContext(context, { kind: "answer", id, value }))
      .catch((error: Error) => target.tellContext(context, { kind: "failure", id, message: error.message }));
  } else if (message.kind === "tell") {
    services.bridge.deliver(message.channel, { page, frame }, message.value as Plain);
  } else if (message.kind === "path") {
    pathOf(context, message.id).then((value) =>
      target.tellContext(context, { kind: "answer", id: message.id, value }),
    );
  } else if (message.kind === "key") {
    if (!refused(page.keyPressed, message.press)) {
      page.keys.add(sendKey(context.session, "down", message.press, true));
    }
  } else if (message.kind === "darkness") {
    services.theme.seen(message.isDark);
  } else if (message.kind === "density") {
    // The density that a document sees includes the zoom, so it is taken out again: 3 at a zoom of
    // 1.5 gives 2.
    services.theme.density = message.density / page.zoom;
  } else if (message.kind === "mouse") {
    const { mouseDragged, mousePressed, mouseReleased } = page;
    ({ press: mousePressed, drag: mouseDragged, release: mouseReleased })[message.does].raise();
  } else if (message.kind === "title") {
    page.titled(message.title);
  } else if (message.kind === "press") {
    if (frame) services.frames.pressed(frame);
    // Lifts the user's block on dialogs, but only if the page had loaded this document by itself.
    page.dialogs.pressed();
    page.pressed.raise();
  } else if (message.kind === "openList") {
    void page.lists.opened(context, message);
  } else if (message.kind === "portMessage" || message.kind === "portClosed") {
    page.ports.heard(message);
  } else if (message.kind === "fullScreen") {
    page.place.heard(message);
    page.fullScreenChanged.raise({ entered: message.entered });
  } else if (message.kind === "permission") {
    void page.permissions.asked(context, message);
  } else if (message.kind === "captureDrawn") {
    page.permissions.drawn(context, message.capture);
  } else if (message.kind === "wheelZoom") {
    // Set before the event is raised, so that a listener reads the new zoom.
    page.zoom = zoomStep(page.zoom, message.direction);
    page.zoomChanged.raise();
  } else if (message.kind === "form") {
    page.popups.sentForm = message.form;
  } else if (message.kind === "document") {
    if (frame) page.guard.made(frame, message.url);
  } else if (message.kind === "menu") {
    // Both fields are set before menuRequested is raised, for listeners that read them. Outside a
    // window the place becomes null, which also clears that of an earlier menu.
    page.menu = { x: message.menu.x, y: message.menu.y, context };
    page.menuPlace = page.place.kind === "window" ? message.place : null;
    page.menuRequested.raise({ ...message.menu, link: addressToShell(message.menu.link), frame });
  } else {
    // Takes every kind not named above, so a new kind of message ends up here until it has a
    // branch of its own.
    page.place.heard(message);
  }
}
