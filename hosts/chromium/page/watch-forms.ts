import type { HostLine } from "./host-line.ts";

/**
 * Tells of each form that the page is about to post. When its answer goes to a new window, the browser only names the address.
 */
export function watchForms(line: HostLine): void {
  let submitter: HTMLElement | null = null;
  addEventListener(
    "submit",
    (event) => {
      submitter = event.submitter;
    },
    { capture: true },
  );
  // This one also comes when a script submits the form.
  addEventListener(
    "formdata",
    ({ target }) => {
      const button = submitter;
      submitter = null;
      if (!(target instanceof HTMLFormElement)) return;
      // A field of the form may have one of these names, and would answer in its place.
      const own = (name: string) => String(Reflect.get(HTMLFormElement.prototype, name, target));
      const asked = (name: string, buttonName: string) =>
        button?.hasAttribute(buttonName) ? String(Reflect.get(button, buttonName)) : own(name);
      if (asked("method", "formMethod") !== "post") return;
      const form = { url: asked("action", "formAction"), contentType: asked("enctype", "formEnctype") };
      line.tell({ kind: "form", form });
    },
    { capture: true },
  );
}
