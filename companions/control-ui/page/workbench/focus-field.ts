/** Gives the keyboard to a field that is there, or that the last change has brought. */
export function focusField(id: "address" | "find" | "note"): void {
  const field = document.querySelector<HTMLInputElement>(`#${id}`);
  field?.focus();
  // Of a note nothing must be lost with the next letter.
  if (id === "note") field?.setSelectionRange(field.value.length, field.value.length);
  else field?.select();
}
