/*
 * Draws the cards that come over the host line as sections with text, buttons and sometimes an
 * input, and reports a click on a button back over the same line. A "desk" message carries the
 * full set of cards, so the body is built anew from it and nothing is remembered here between
 * messages.
 */
import type { DeskCard } from "../wire.ts";
import type { HostLine } from "./host-line.ts";

const STYLE = `body { font: 14px system-ui; margin: 0; padding: 12px; background: #f4f4f4; color: #222 }
section { background: white; border: 1px solid #ccc; border-radius: 8px; padding: 12px; margin-bottom: 12px }
h2 { font-size: 15px; margin: 0 0 6px } p { margin: 0 0 10px; white-space: pre-wrap }
input { width: 100%; box-sizing: border-box; margin-bottom: 10px; padding: 6px } button { margin: 0 6px 6px 0 }`;

/** The desk: a small page where a developer sees what the application asked of the desktop, and answers it. */
export function startDesk(line: HostLine): void {
  const style = document.createElement("style");
  style.textContent = STYLE;
  document.head.append(style);

  const make = (card: DeskCard) => {
    const section = document.createElement("section");
    const title = document.createElement("h2");
    title.textContent = card.title;
    const text = document.createElement("p");
    text.textContent = card.text;
    section.append(title, text);
    const field = document.createElement("input");
    // The input is made even for a card without a field, since the click handler reads its value;
    // such a card answers with "".
    field.value = card.field ?? "";
    if (card.field !== null) section.append(field);
    for (const [index, { label, isEnabled }] of card.buttons.entries()) {
      const button = document.createElement("button");
      button.textContent = label;
      button.disabled = !isEnabled;
      button.addEventListener("click", () =>
        line.tell({ kind: "desk", item: card.item, button: index, field: field.value }),
      );
      section.append(button);
    }
    return section;
  };

  // Replacing the body also drops text typed but not yet sent. The style survives because it sits
  // in the head.
  line.listen((message) => {
    if (message.kind === "desk") document.body.replaceChildren(...message.cards.map(make));
  });
}
