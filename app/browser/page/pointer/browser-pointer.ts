import type {
  browserPointerRenderer as BrowserPointerRenderer,
  clearBrowserPointer as ClearBrowserPointer,
} from "./pointer.js";

/** Draws the agent's cursor, or moves it. It takes no part in the page: no events, no focus, nothing to read. */
export const browserPointerRenderer: typeof BrowserPointerRenderer = (payload) => {
  const ID = "__pellowmarsh-browser-pointer";
  const MARK = "data-pellowmarsh-browser-pointer";
  const ACCENT = "#db7152";
  const PRESSED = "#b95036";
  const FADE_MS = 160;
  const RAISE_MS = 1000;
  const SVG = "http://www.w3.org/2000/svg";
  const { action, hideAfterMs, immediate } = payload;
  const root = document.documentElement;
  if (!root || !Number.isFinite(payload.x) || !Number.isFinite(payload.y)) return;

  // A style sheet could be forbidden here, a style on the element never is.
  const dress = (element: ElementCSSInlineStyle, style: Readonly<Record<string, string>>) => {
    for (const [name, value] of Object.entries(style)) element.style.setProperty(name, value, "important");
  };
  const make = () => {
    const host = document.createElement("div");
    host.id = ID;
    host.setAttribute(MARK, "true");
    host.setAttribute("aria-hidden", "true");
    // Nothing else is seen above a modal dialog.
    host.popover = "manual";
    root.append(host);
    return host;
  };
  const found = document.getElementById(ID);
  if (found && found.getAttribute(MARK) !== "true") return;
  const host = found ?? make();
  dress(host, {
    all: "initial",
    position: "fixed",
    inset: "0",
    "z-index": "2147483647",
    "pointer-events": "none",
    overflow: "hidden",
    display: "block",
    opacity: "1",
    transition: `opacity ${FADE_MS}ms ease-out`,
  });
  // A dialog may have opened above the cursor. No script can ask for that, and the page may notice each time that the cursor is raised.
  const isFresh = Date.now() - Number(host.dataset.pointerRaised ?? 0) < RAISE_MS;
  if (!isFresh) {
    host.dataset.pointerRaised = String(Date.now());
    try {
      host.hidePopover();
      host.showPopover();
    } catch {
      // Then the cursor lies below dialogs.
    }
  }

  const shadow = host.shadowRoot ?? host.attachShadow({ mode: "open" });
  const draw = () => {
    const arrow = document.createElementNS(SVG, "svg");
    arrow.setAttribute("viewBox", "0 0 28 28");
    dress(arrow, {
      position: "absolute",
      left: "0",
      top: "0",
      width: "28px",
      height: "28px",
      overflow: "visible",
      "pointer-events": "none",
      "transform-origin": "2px 2px",
      filter: "drop-shadow(0 1px 2px rgb(0 0 0 / 35%))",
    });
    const shape = document.createElementNS(SVG, "polygon");
    shape.setAttribute("points", "2,2 10,24 13.5,14 23,10");
    shape.setAttribute("stroke", "white");
    shape.setAttribute("stroke-width", "1.5");
    shape.setAttribute("stroke-linejoin", "round");
    arrow.append(shape);
    const ring = document.createElement("div");
    dress(ring, {
      position: "absolute",
      "box-sizing": "border-box",
      width: "18px",
      height: "18px",
      margin: "-9px 0 0 -9px",
      border: `2px solid ${ACCENT}`,
      "border-radius": "50%",
      background: "rgb(219 113 82 / 18%)",
      "box-shadow": "0 0 0 1px rgb(255 255 255 / 60%), inset 0 0 0 1px rgb(255 255 255 / 60%)",
      "pointer-events": "none",
    });
    ring.style.opacity = "0";
    shadow.append(ring, arrow);
    return { arrow, ring };
  };
  const [drawnRing, drawnArrow] = shadow.children;
  const { arrow, ring } =
    drawnArrow instanceof SVGElement && drawnRing instanceof HTMLElement
      ? { arrow: drawnArrow, ring: drawnRing }
      : draw();
  const within = (value: number, size: number) => Math.round(Math.min(Math.max(value, 0), size - 2));
  const x = within(payload.x, innerWidth);
  const y = within(payload.y, innerHeight);
  arrow.style.transition = immediate ? "none" : "translate 100ms ease-out";
  arrow.style.translate = `${x - 2}px ${y - 2}px`;

  const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
  const small = isCalm ? "1" : "0.82";
  const look = (scale: string, fill: string) => {
    arrow.style.scale = scale;
    arrow.style.fill = fill;
  };
  const calmDown = () => {
    for (const animation of arrow.getAnimations()) {
      if (!(animation instanceof CSSTransition)) animation.cancel();
    }
  };
  if (!arrow.style.fill) look("1", ACCENT);
  if (action === "down" || action === "click") {
    calmDown();
    look(small, PRESSED);
  }
  if (action === "cancel") {
    calmDown();
    look("1", ACCENT);
  }
  if (action === "click") {
    look("1", ACCENT);
    const pressed = { scale: small, fill: PRESSED };
    const normal = { scale: "1", fill: ACCENT };
    const pop = [pressed, { ...pressed, offset: 0.18 }, { scale: "1.1", fill: ACCENT, offset: 0.55 }, normal];
    arrow.animate(isCalm ? [pressed, normal] : pop, { duration: isCalm ? 180 : 360, easing: "ease-out" });
    ring.style.left = `${x}px`;
    ring.style.top = `${y}px`;
    for (const animation of ring.getAnimations()) animation.cancel();
    ring.animate(
      [
        { opacity: 0.95, scale: "1" },
        { opacity: 0, scale: isCalm ? "1" : String(46 / 18) },
      ],
      { duration: isCalm ? 180 : 440, easing: "ease-out" },
    );
  }

  const token = `${Date.now()} ${Math.random()}`;
  host.dataset.pointerToken = token;
  const later = (milliseconds: number, work: () => void) =>
    setTimeout(() => host.dataset.pointerToken === token && work(), milliseconds);
  later(hideAfterMs, () => {
    host.style.setProperty("opacity", "0", "important");
    later(FADE_MS + 20, () => host.remove());
  });
};

/** Takes the cursor away. A cursor that is drawn again while it fades stays. */
export const clearBrowserPointer: typeof ClearBrowserPointer = (fade) => {
  const host = document.getElementById("__pellowmarsh-browser-pointer");
  if (host?.getAttribute("data-pellowmarsh-browser-pointer") !== "true") return;
  if (!fade) return host.remove();
  const token = `${Date.now()} ${Math.random()}`;
  host.dataset.pointerToken = token;
  host.style.setProperty("opacity", "0", "important");
  setTimeout(() => host.dataset.pointerToken === token && host.remove(), 180);
};
