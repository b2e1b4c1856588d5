/** Gives the keyboard to a field that is there, or that the last change has brought. */
export function focusField(id: "address" | "find" | "note"): void {
  const field = document.querySelector<HTMLInputElement>(`#${id}`);
  field?.focus();
  field?.select();
}
