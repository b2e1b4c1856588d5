import type { isUnderPanel as IsUnderPanel, leavePanel as LeavePanel } from "./press.js";

export const isUnderPanel: typeof IsUnderPanel = (make, element) => {
  /** Pages draw boxes and labels over their controls. */
  const MAX_SIGN = 64;
  /** Between a field and what it has opened. */
  const MAX_GAP = 32;
  const field = document.activeElement;
  const hasList = field?.matches("[role=combobox][aria-expanded=true]");
  if (!field || !(hasList || field.matches("input"))) return false;
  // Some lists lock the rest of the page as long as they are open.
  if (hasList && element.closest("[inert]")) return true;

  /** A bar at the edge of the window may lie over anything, and the veil behind a dialog over everything. */
  const isBesideField = (each: Element) => {
    const own = field.getBoundingClientRect();
    const { bottom, left, right, top } = each.getBoundingClientRect();
    const gap = Math.max(top - own.bottom, own.top - bottom, left - own.right, own.left - right);
    return gap < MAX_GAP && gap > -own.height;
  };
  const isPanel = (each: Element) =>
    (hasList && each.matches("[role=listbox], [role=menu]")) ||
    ((panel || each.clientHeight > MAX_SIGN) && /absolute|fixed/.test(getComputedStyle(each).position));
  // A form answers with its own fields: with one that is called parentElement, the way up would go round in circles.
  const parentOf = (inner: Element): Element | null => Reflect.get(Node.prototype, "parentElement", inner);
  const holds = (each: Element, inner: Element) => Node.prototype.contains.call(each, inner);

  // Further down in a list, an entry lies under nothing. It has yet to be brought into view.
  make.bringIntoView(element);
  const { height, left, top, width } = element.getBoundingClientRect();
  const there = document.elementsFromPoint(left + width / 2, top + height / 2);
  let panel: Element | null = null;
  let around = there[0] ?? null;
  for (; around && !holds(around, element); around = parentOf(around))
    if (!around.matches(":focus-within") && isBesideField(around) && isPanel(around)) panel = around;
  // Within a panel, one part may lie over another.
  if (!panel || !around?.matches(":focus-within")) return false;
  const depth = there.findIndex((each) => holds(each, element) || holds(element, each));
  // The dialog of the field may lie there, too. It would close, and lose what is written in it.
  return there.slice(0, depth).every((each) => panel.contains(each));
};

export const leavePanel: typeof LeavePanel = (element) => {
  const field = document.activeElement as HTMLElement;
  const { height, left, top, width } = element.getBoundingClientRect();
  const place = { clientX: left + width / 2, clientY: top + height / 2 };
  const event = { ...place, bubbles: true, cancelable: true, composed: true, detail: 1 };
  const pointer = { ...event, isPrimary: true, pointerType: "mouse" };
  // A hand presses within the dialog that holds both. To many dialogs, a press on themselves is one beside them.
  const around = element.closest(":focus-within") ?? document.body;
  const beside = around.appendChild(document.createElement("span"));
  beside.dispatchEvent(new PointerEvent("pointerdown", pointer));
  beside.dispatchEvent(new MouseEvent("mousedown", event));
  // Some lists take a field that is left otherwise for one whose marked entry is chosen.
  field.blur();
  beside.dispatchEvent(new PointerEvent("pointerup", pointer));
  beside.dispatchEvent(new MouseEvent("mouseup", event));
  beside.remove();
};
