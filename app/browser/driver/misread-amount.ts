/** With one or two digits after its last sign, and perhaps signs or blanks between its thousands. */
const AMOUNT = /^\W*(\d+|\d{1,3}(?:[.,'’\s]\d{3})+)([.,])(\d\d?)\W*$/;

export function isAmount(text: string): boolean {
  return AMOUNT.test(text);
}

/**
 * How else to write an amount that a field, by what it shows now, has taken for another one; null when it hasn't. Where a comma stands
 * before the cents, fields drop a point, or cut the text there. Others take the last two digits for cents, whatever is written.
 */
export function rewriteMisread(text: string, shown: string): string | null {
  const [, whole, sign, cents] = AMOUNT.exec(text) ?? [];
  if (!whole || !cents) return null;
  // All or the first of them, and perhaps zeros. Other digits are the page's own: it may round, or make a duration of the amount.
  const hasSameDigits = `${numberIn(text)}0000`.startsWith(`${numberIn(shown)}`);
  if (!hasSameDigits || beginsWith(shown, numberIn(whole))) return null;
  return text.replace(/\d.*\d/, `${numberIn(whole)}${sign === "." ? "," : "."}${cents.padEnd(2, "0")}`);
}

/** Up to one of its signs or to the end: cents may follow, grams, or minutes. */
export function beginsWith(shown: string, whole: number): boolean {
  const parts = `0${shown.replace(/^[^\d.,]+/, "")}`.split(/\D+/);
  return parts.some((_, index) => Number(parts.slice(0, index + 1).join("")) === whole);
}

/** Of all its digits, whatever stands between them. */
export function numberIn(words: string): number {
  return Number(words.replace(/\D/g, ""));
}
