// biome-ignore-all lint/performance/useDomNodeTextContent: what the user reads is what is rendered.
import type { areChosen as AreChosen } from "./choose.js";

export const areChosen: typeof AreChosen = (meant, { element, list, options, text, within }) => {
  const boxIn = (each: Element) => each.querySelector<HTMLInputElement>("input[type=checkbox]");
  const tickOf = (each: Element) => {
    const box = boxIn(each);
    return box ? `${box.checked}` : (each.ariaChecked ?? each.ariaSelected);
  };
  // A list that opens for one choice may only mark so the line that the keys or the mouse have come to.
  const areTicksSure =
    list === element ||
    list?.ariaMultiSelectable === "true" ||
    options.some((each) => each.ariaChecked ?? boxIn(each));
  if (areTicksSure && options.some(tickOf)) return meant.some((each) => tickOf(each) === "true");

  if (!text.trim()) return false;
  const isOtherField = (each: Element) =>
    each !== element &&
    each.matches("input, textarea, [role=combobox]") &&
    (each as HTMLElement).tabIndex >= 0 &&
    each.checkVisibility() &&
    each.getBoundingClientRect().height > 0;
  // A text field may show beside it what is chosen. But what stands around two fields may belong to the other one.
  const isAlone = !element.matches("input") || meant.some((each) => each.ariaSelected === "false");
  const nearby = isAlone ? [] : [element.parentElement?.parentElement, element.parentElement];
  const around = nearby.find((each) => each && !within(each).some(isOtherField)) ?? element;
  // A hidden list may hold all options once more.
  const hasOptions = (each: Element) => each.querySelector("select") || (list && each.contains(list));
  const beside = [element, ...within(around)].filter(
    (each) => !list?.contains(each) && !each.closest("label, select") && !hasOptions(each),
  );
  const squeeze = (words: string) => words.replace(/\s+/g, " ").trim();
  const words = beside.map(
    (each) => `${(each as HTMLElement).innerText ?? ""}\n${(each as HTMLInputElement).value ?? ""}`,
  );
  return words
    .join("\n")
    .split(/\n|, /)
    .some((line) => squeeze(line) === squeeze(text));
};
