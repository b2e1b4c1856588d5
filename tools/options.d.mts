export class WrongOption extends Error {}
export function readOptions(
  words: readonly string[],
  environment?: Readonly<Record<string, string | undefined>>,
): Readonly<Record<string, string | boolean | readonly string[]>> | null;
