import type { HostContext } from "./page-target.ts";

/** Puts a text into the clipboard of the browser that has this document: only a page can. Answers whether it worked. */
export async function copyText(context: HostContext | null | undefined, text: string): Promise<boolean> {
  if (!context) return false;
  const expression = `{
    addEventListener("beforecopy", (event) => event.preventDefault(), { capture: true, once: true });
    addEventListener("copy", (event) => {
      event.clipboardData.setData("text/plain", ${JSON.stringify(text)});
      event.preventDefault();
      event.stopImmediatePropagation();
    }, { capture: true, once: true });
    document.execCommand("copy");
  }`;
  try {
    const where = { contextId: context.id, userGesture: true };
    const { result } = await context.session.send("Runtime.evaluate", { expression, ...where });
    return result.value === true;
  } catch {
    return false;
  }
}
