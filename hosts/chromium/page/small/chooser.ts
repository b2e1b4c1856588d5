/*
 * Draws a path field, a listing and two buttons, and leaves all file system work to the other end
 * of the line. Each change of the field sends its text as "typed"; the "listing" that comes back
 * redraws the list, and a "problem" puts a text under it. Clicks and keys in the list either
 * change the field, which asks for a new listing, or change the set of chosen paths. The window
 * ends its part by sending "choose" or a cancelling "answer".
 */
import type { ChooserCard, FolderEntry, Listing } from "../../small-wire.ts";
import { draw, dress, make } from "../look.ts";
import { buttonRow, FRAME, onEscape, type SmallLine } from "./frame.ts";

const STYLE = `${FRAME}
body { display: flex; height: 100vh; }
main { flex: 1; min-width: 0; display: flex; flex-direction: column; gap: 12px; padding: 20px; }
.path { display: flex; gap: 8px; }
.path button { min-width: 0; padding: 6px 10px; }
.path svg { display: block; width: 18px; height: 20px; }
ul {
  flex: 1; min-height: 0; overflow: auto; margin: 0; padding: 5px; list-style: none;
  border: 1px solid var(--line); border-radius: 10px; background: var(--field);
}
li { display: flex; align-items: center; gap: 10px; padding: 5px 9px; border-radius: 6px; }
li span { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
li svg { flex: none; width: 18px; height: 18px; color: var(--quiet); }
li.folder svg { color: var(--accent); }
li:hover { background: color-mix(in srgb, var(--accent) 10%, transparent); }
li[aria-selected="true"] { background: var(--accent); color: var(--on-accent); }
li[aria-selected="true"] svg { color: inherit; }
li:focus-visible { outline-offset: -2px; }
li[aria-selected="true"]:focus-visible { outline-color: var(--text); }
@media (forced-colors: active) {
  li[aria-selected="true"] { forced-color-adjust: none; background: Highlight; color: HighlightText; }
  li[aria-selected="true"]:focus-visible { outline-color: HighlightText; }
}
.note { padding: 6px 9px; color: var(--quiet); }
.last { display: flex; align-items: center; gap: 16px; }
.last p { flex: 1; margin: 0; color: var(--quiet); }
.last p.problem { color: var(--bad); }
`;
const FOLDER = "M2 4.5h5l2 2h7v8.5h-14z";
const FILE = "M4 2h6.5l3.5 3.5v10.5h-10zM10.5 2v3.5h3.5";

/**
 * Chooses files, a folder, or where to save. The user can type everything into the path's field. Below it, the folder is listed,
 * only with names that begin like what is typed; the arrow keys lead into that list.
 */
export function showChooser(line: SmallLine, card: ChooserCard): void {
  const { title, hint, wants, words, buttons } = card;
  dress(document, STYLE);
  document.title = title;
  // The folder of the last listing, empty until the first one arrives. Names are appended to it
  // directly, so it has to end with its separator, which go() also reads from it.
  let folder = "";
  /** The user has been warned. From now on only the button itself goes on, as Enter may have been pressed twice. */
  let hasBeenWarned = false;
  // Full paths, not names. They hold only for the folder that is listed: typing, or a listing of
  // another folder, clears them.
  const chosen = new Set<string>();

  const path = make("input", { spellcheck: false, autocomplete: "off", ariaLabel: words.path });
  const up = make("button", {
    type: "button",
    title: words.up,
    ariaLabel: words.up,
    onclick: () => go(".."),
  });
  up.append(draw(18, "M9 15v-11M4.5 8.5l4.5-4.5l4.5 4.5"));
  const list = make("ul", { ariaLabel: title, ariaMultiSelectable: String(wants === "files") });
  list.setAttribute("role", "listbox");
  const status = make("p", { textContent: hint });
  status.setAttribute("role", "status");
  // The row shows the card's two buttons in reverse, so index 1 here is buttons[0], the main one.
  // Only this press can pass on that the user has been warned.
  const row = buttonRow([buttons[1], buttons[0]], 1, (button) => {
    if (button === 1) choose(undefined, hasBeenWarned);
    else cancel();
  });
  const main = row.querySelector<HTMLButtonElement>(".main");

  // This number counts in the card's order, where 1 is the cancelling button, and not in the order
  // of the row.
  const cancel = () => line.tell({ kind: "answer", button: 1, field: "" });
  // Chosen entries win over the field; its text is sent only when nothing is chosen. Without a
  // second argument the answer counts as not sure, even after a warning.
  const choose = (paths = chosen.size > 0 ? [...chosen] : [path.value], isSure = false) =>
    line.tell({ kind: "choose", paths, isSure });
  // A goOn text is a warning that can be overridden: it becomes the main button's label. With null
  // the label returns to the card's own and an earlier warning is forgotten.
  const say = (text: string, isProblem: boolean, goOn: string | null) => {
    status.textContent = text;
    status.className = isProblem ? "problem" : "";
    hasBeenWarned = goOn !== null;
    if (main) main.textContent = goOn ?? buttons[0];
    // Enter may still be held, and must not press the button.
    if (hasBeenWarned) path.focus();
  };
  const look = () => {
    say(hint, false, null);
    line.tell({ kind: "typed", text: path.value });
  };
  /** Goes into a listed folder. When a file is to be saved, its name is kept. */
  const go = (name: string) => {
    // With folder "/home/a/", name "docs" and "/home/a/x.txt" in the field, saving gives
    // "/home/a/docs/x.txt"; otherwise it gives "/home/a/docs/". For ".." the path becomes
    // "/home/a/../", which is left to the other end to resolve.
    path.value =
      folder + name + folder.slice(-1) + (wants === "save" ? path.value.slice(afterFolder(path.value)) : "");
    look();
  };
  const toggle = (item: HTMLElement, name: string) => {
    if (wants === "save") {
      path.value = folder + name;
      return say(hint, false, null);
    }
    // Worked out before the set is cleared below, so that a second click on the only chosen file
    // takes the choice back.
    const isChosen = !chosen.has(folder + name);
    if (wants === "file") {
      chosen.clear();
      for (const other of list.querySelectorAll("li")) other.ariaSelected = "false";
    }
    if (isChosen) chosen.add(folder + name);
    else chosen.delete(folder + name);
    item.ariaSelected = String(isChosen);
  };

  const show = ({ name, isFolder }: FolderEntry) => {
    const item = make(
      "li",
      { tabIndex: -1, className: isFolder ? "folder" : "" },
      make("span", { textContent: name }),
    );
    item.setAttribute("role", "option");
    if (isFolder) item.ariaLabel = `${name}, ${words.folder}`;
    item.ariaSelected = String(chosen.has(folder + name));
    item.prepend(isFolder ? draw(18, FOLDER, FOLDER) : draw(18, FILE));
    item.addEventListener("click", () => (isFolder ? go(name) : toggle(item, name)));
    // The two clicks of a double click have already toggled the entry twice, so its path is given
    // outright instead of being read from the set.
    item.addEventListener("dblclick", () => isFolder || choose([folder + name]));
    item.addEventListener("keydown", (event) => {
      if (event.key === "Enter") {
        if (isFolder) go(name);
        else choose([...(wants === "files" ? chosen : []), folder + name]);
      } else if (event.key === " " && !isFolder) toggle(item, name);
      else return;
      event.preventDefault();
    });
    return item;
  };
  const showListing = (listing: Listing, field: string | null) => {
    // Must be asked before the items are replaced, because the focus is lost with the item that
    // had it.
    const hadFocus = list.contains(document.activeElement);
    // The old choices go first, then the new folder is set, and only then are the items drawn:
    // show() reads both to mark what is chosen. A new listing of the same folder keeps the
    // choices.
    if (listing.folder !== folder) chosen.clear();
    folder = listing.folder;
    // Null leaves the field as the user typed it.
    if (field !== null) path.value = field;
    const note = listing.more > 0 ? words.more.replace("{count}", String(listing.more)) : words.empty;
    // The note is left out only when there are entries and none were held back. An empty listing
    // gets the text for empty, a shortened one the count of the rest.
    const isComplete = listing.more === 0 && listing.entries.length > 0;
    list.replaceChildren(
      ...listing.entries.map(show),
      ...(isComplete ? [] : [make("div", { className: "note", textContent: note })]),
    );
    list.scrollTop = 0;
    if (hadFocus) (list.querySelector("li") ?? path).focus();
  };

  path.addEventListener("input", () => {
    chosen.clear();
    look();
  });
  path.addEventListener("keydown", (event) => {
    if (event.isComposing) return;
    if (event.key === "Enter") choose();
    else if (event.key === "ArrowDown") list.querySelector("li")?.focus();
    else return;
    event.preventDefault();
  });
  list.addEventListener("keydown", (event) => {
    const items = [...list.querySelectorAll("li")];
    const at = items.indexOf(document.activeElement as HTMLLIElement);
    // Going up from the first item gives -1, where there is no item, so the focus returns to the
    // field. Going down from the last one is held at the last. In an empty list End gives -1 too.
    const to = { ArrowUp: at - 1, ArrowDown: at + 1, Home: 0, End: items.length - 1 }[event.key];
    if (to !== undefined) {
      (items[Math.min(to, items.length - 1)] ?? path).focus();
      event.preventDefault();
    } else if (event.key === "Backspace") go("..");
    // The letter itself then goes into the field.
    else if (event.key.length === 1 && event.key !== " " && !event.ctrlKey && !event.metaKey) path.focus();
  });
  addEventListener("keydown", (event) => {
    if (event.altKey && event.key === "ArrowUp") go("..");
  });
  onEscape(cancel);
  line.listen((message) => {
    // When the user types quickly, only the answer to the last text counts.
    if (message.kind === "listing" && message.typed === path.value)
      showListing(message.listing, message.field);
    else if (message.kind === "problem") say(message.text, true, message.goOn);
  });

  document.body.append(
    make(
      "main",
      {},
      make("div", { className: "path" }, up, path),
      list,
      make("div", { className: "last" }, status, row),
    ),
  );
  // The path has to be in the field before look() below, which sends it to get the first listing.
  // The line is already being listened to by then.
  path.value = card.path;
  path.focus();
  // The suggested name is selected, without its ending: the user can type over it.
  if (wants === "save") path.setSelectionRange(afterFolder(card.path), beforeEnding(card.path));
  look();
}

/**
 * Takes whichever separator comes last. Without one, -1 + 1 gives 0, and the whole text is the
 * name.
 */
const afterFolder = (path: string) => Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1;

function beforeEnding(path: string): number {
  const dot = path.lastIndexOf(".");
  // A dot counts only after the name's first character: "/a/b.txt" gives 4, but in "/a/.rc" the
  // dot is at 3, where the name begins, so all 6 characters are kept.
  return dot > afterFolder(path) ? dot : path.length;
}
