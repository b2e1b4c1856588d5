import type { portFor as PortFor } from "./drag.js";

export const portFor: typeof PortFor = (node, start) => {
  const [kind] = node.classList;
  const isPort = getComputedStyle(start).cursor === "crosshair";
  const own = isPort && kind && start.parentElement?.closest(`.${CSS.escape(kind)}`);
  // Some classes only lay things out, and the whole chart has them as well.
  if (!own || own.contains(node)) return null;
  const from = own.getBoundingClientRect();
  const port = start.getBoundingClientRect();
  const to = node.getBoundingClientRect();
  // From 0 to 1. A node may have several ports on one side.
  const right = (from.right - port.x - port.width / 2) / from.width;
  const down = (from.bottom - port.y - port.height / 2) / from.height;
  const isBeside = Math.abs(right - 0.5) > Math.abs(down - 0.5);
  const x = to.x + to.width * (isBeside ? right : 0.5);
  const y = to.y + to.height * (isBeside ? 0.5 : down);
  const found = document.elementFromPoint(x, y);
  return node.contains(found) ? found : null;
};
