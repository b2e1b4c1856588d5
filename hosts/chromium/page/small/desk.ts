/*
 * Keeps one section on the page for each entry that the other end of the line reports. Every
 * "desk" message carries the full list: sections whose item is missing from it are removed, and
 * new items get a section. A pressed button is sent back with the item, its index and the field's
 * text.
 */
import type { DeskEntry } from "../../small-wire.ts";
import { dress, make } from "../look.ts";
import { FRAME, type SmallLine } from "./frame.ts";

const STYLE = `${FRAME}
html { background: var(--field); }
body { padding: 14px; }
section { margin-bottom: 12px; padding: 14px; border: 1px solid var(--line); border-radius: 10px; background: var(--panel); }
input { margin-top: 10px; }
footer { justify-content: flex-start; margin-top: 10px; gap: 8px; }
`;

/** The desk: where a developer sees what the application asks of the desktop, and answers it. */
export function showDesk(line: SmallLine): void {
  dress(document, STYLE);
  document.title = "Pellowmarsh desk";
  const sections = new Map<number, HTMLElement>();
  const draw = ({ item, title, text, field, buttons }: DeskEntry) => {
    const input = field === null ? null : make("input", { value: field, ariaLabel: title });
    // The field is read at the moment of the press; an entry without one sends an empty text.
    const press = (button: number) => line.tell({ kind: "desk", item, button, field: input?.value ?? "" });
    return make(
      "section",
      {},
      make("h1", { textContent: title }),
      text ? make("p", { textContent: text }) : null,
      input,
      make(
        "footer",
        {},
        ...buttons.map(({ label, isEnabled }, index) =>
          make("button", { textContent: label, disabled: !isEnabled, onclick: () => press(index) }),
        ),
      ),
    );
  };
  line.listen((message) => {
    if (message.kind !== "desk") return;
    // Sections that are there already stay, with what the developer is writing into them.
    for (const [item, section] of sections) {
      if (message.entries.some((entry) => entry.item === item)) continue;
      section.remove();
      sections.delete(item);
    }
    // Known items are skipped, so an entry is drawn once, as it first came. Each new section goes
    // on top: of two new entries, the second ends up above the first.
    for (const entry of message.entries) {
      if (sections.has(entry.item)) continue;
      const section = draw(entry);
      sections.set(entry.item, section);
      document.body.prepend(section);
    }
  });
  // Sent only after the listener is in place, so that no list sent in reply is missed.
  line.tell({ kind: "started" });
}
