/** Like `JSON.parse`, whose own message quotes the text: what is parsed here may hold keys or local details. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new SyntaxError("The text is not valid JSON.");
  }
}
