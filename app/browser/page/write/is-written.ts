import type { isWritten as IsWritten } from "./write.js";

export const isWritten: typeof IsWritten = (make, option, field) => {
  const text = (field as HTMLInputElement).value.trim().toLowerCase();
  const isChosen = option.matches("[aria-selected=true], [aria-checked=true]");
  return !isChosen && text !== "" && make.nameOfOption(option).toLowerCase() === text;
};
