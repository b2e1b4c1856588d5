import type { scrolledAround as ScrolledAround } from "./press.js";

export const scrolledAround: typeof ScrolledAround = (element) => {
  const scrolls = (each: Element) =>
    each.scrollHeight > each.clientHeight + 1 && /auto|scroll/.test(getComputedStyle(each).overflowY);
  if (scrolls(element)) return null;
  let around = element.parentElement;
  while (around && !scrolls(around)) around = around.parentElement;
  if (!around || around === document.body || around === document.documentElement) return null;
  const [box, own] = [around.getBoundingClientRect(), element.getBoundingClientRect()];
  return own.top < box.top || own.bottom > box.bottom ? around : null;
};
