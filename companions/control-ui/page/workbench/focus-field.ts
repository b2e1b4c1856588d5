/** Gives the keyboard to a field that is there, or that the last change has brought. */
export function focusField(id: "address" | "find" | "note"): void {
  const field = document.querySelector<HTMLInputElement>(`#${id}`);
  field?.focus();
  // In a note, the next letter must not replace the text, so the cursor goes to its end.
  if (id === "note") field?.setSelectionRange(field.value.length, field.value.length);
  else field?.select();
}
