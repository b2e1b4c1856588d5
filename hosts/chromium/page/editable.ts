/** Whether the user can write there. */
export function isEditable(target: EventTarget | null): boolean {
  if (target instanceof HTMLTextAreaElement) return !target.readOnly && !target.disabled;
  if (target instanceof HTMLInputElement) {
    // `selectionStart` is null for inputs that hold no selectable text, such as a checkbox, so
    // those don't count.
    return target.selectionStart !== null && !target.readOnly && !target.disabled;
  }
  return target instanceof HTMLElement && target.isContentEditable;
}
