const CONTROL_CHARACTERS = /[^\t\n\r\x20-\x7e\u0080-\uffff]/;

/**
 * True when the text of `config.toml` holds syntax that the runtime's TOML reader and ours could understand differently.
 * A look at the characters, not a parse: any doubt means yes.
 */
export function mayNeedRuntimeTomlParser(raw: string): boolean {
  if (CONTROL_CHARACTERS.test(raw)) return true;
  const brackets: string[] = [];
  let inlineTables = 0;
  let quote = "";
  let isMultiline = false;
  let isContinuing = false;
  let isComment = false;
  let previous = "";
  for (let index = 0; index < raw.length; index += 1) {
    const character = raw.charAt(index);
    if (isLineBreak(character) && inlineTables > 0) return true;
    if (isComment) {
      isComment = character !== "\n";
      continue;
    }
    if (quote) {
      if (character === "\r") return true;
      if (isContinuing) {
        if (isBlank(character)) continue;
        isContinuing = false;
        if (raw.startsWith('""""', index)) return true;
      }
      if (quote === '"' && character === "\\") {
        index += 1;
        const escaped = raw.charAt(index);
        if (escaped === "e" || escaped === "x" || escaped === "\r") return true;
        if (escaped === "\n" && inlineTables > 0) return true;
        isContinuing = isMultiline && isBlank(escaped);
        continue;
      }
      if (character !== quote) continue;
      if (isMultiline) {
        if (!raw.startsWith(quote.repeat(3), index)) continue;
        index += 2;
        // The closing quotes may follow one or two that belong to the text.
        for (let extra = 0; extra < 2 && raw.charAt(index + 1) === quote; extra += 1) index += 1;
      }
      quote = "";
      continue;
    }
    if (character === "#") {
      isComment = true;
      continue;
    }
    if (isBlank(character) || character === "\r") continue;
    if (character > "\u007f") return true;
    if (character === '"' || character === "'") {
      quote = character;
      isMultiline = raw.startsWith(character.repeat(3), index);
      if (isMultiline) index += 2;
    } else if (character === "{" || character === "[") {
      brackets.push(character);
      if (character === "{") inlineTables += 1;
    } else if (character === "}" || character === "]") {
      if (brackets.pop() !== (character === "}" ? "{" : "[")) return true;
      if (character === "}" && previous === ",") return true;
      if (character === "}") inlineTables -= 1;
    }
    previous = character;
  }
  return quote !== "" || brackets.length > 0;
}

function isLineBreak(character: string): boolean {
  return character === "\n" || character === "\r";
}

function isBlank(character: string): boolean {
  return character === " " || character === "\t" || character === "\n";
}
