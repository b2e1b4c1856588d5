/** Puts a page together: its own text between the site's head and foot. */
import type { Answer } from "../../common/http.ts";

export function escaped(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

/** Fills `{{name}}` with plain text. */
export function filled(template: string, values: Readonly<Record<string, string>>): string {
  return template.replace(/\{\{(\w+)\}\}/g, (_, name: string) => escaped(values[name] ?? ""));
}

export function page(content: string, status = 200, headers: Answer["headers"] = {}): Answer {
  return {
    status,
    headers: { "content-type": "text/html; charset=utf-8", ...headers },
    body: `<!doctype html>
<html lang="en">
<meta charset="utf-8" />
<meta name="viewport" content="width=device-width" />
<link rel="stylesheet" href="/site.css" />
<link rel="icon" href="/icon.svg" />
${content}`,
  };
}

/** A page that only says something. */
export function message(title: string, text: string, status = 200, headers: Answer["headers"] = {}): Answer {
  const [heading, words] = [escaped(title), escaped(text)];
  return page(
    `<title>${heading}</title>\n<h1>${heading}</h1>\n<p>${words}</p>\n<p><a href="/">Saltmeadow</a></p>`,
    status,
    headers,
  );
}
