import type { correctRichText as CorrectRichText } from "./rich-text.js";

export const correctRichText: typeof CorrectRichText = async (make, editor, text) => {
  const lines = make.richLines(make, editor, text);
  const wordsOf = (all: readonly { readonly text: string }[]) => all.flatMap((line) => line.text.split(" "));
  const [oldWords, newWords] = [new Set(wordsOf(lines.shown())), wordsOf(lines.wanted)];
  const isStrange = newWords.filter((word) => oldWords.has(word)).length < newWords.length / 2;
  if (isStrange || lines.hasJoined()) return false;

  const edit = make.editLines(make, make.richHand(editor), lines);
  const takeSteps = async () => {
    const steps = make.compareLines(lines.shown(), lines.wanted);
    let index = 0;
    for (const step of steps ?? []) {
      if (!(await edit[step](index))) return false;
      if (step !== "remove") index++;
    }
    return steps !== null;
  };
  // Another user may write in the same text meanwhile.
  return (await takeSteps()) || takeSteps();
};
