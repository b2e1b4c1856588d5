/** What browsers report for a key that an input method takes. Here it stands for every text that comes without a key. */
export const COMPOSING = {
  ...{ key: "Process", code: "" },
  ...{ control: false, alt: false, meta: false, shift: false },
};
