/*
 * Plays sequences of navigations to one address through `SentForms`, then reloads without form
 * data and compares what would be sent. In each row, the steps are pairs of navigation type and
 * form text, and the last element is the expected text. Null there means that no form is sent.
 */
import type { Protocol } from "devtools-protocol";
import { expect, test } from "vitest";
import { SentForms } from "./sent-forms.ts";

type Request = Protocol.Network.Request;

const order = (text: string | null): Request => ({
  ...{ url: "https://shop.test/order", method: "POST", headers: {} },
  ...{ initialPriority: "High", referrerPolicy: "origin" },
  // What comes from a file has no bytes here.
  ...(text !== null && {
    hasPostData: true,
    postDataEntries: [text === "file" ? {} : { bytes: btoa(text) }],
  }),
});

const [sent, step, reload] = ["formSubmissionPost", "historyDifferentDocument", "reload"];

test.each([
  ["the one form", [sent, "one"], [step, "one"], "one"],
  ["the form of the page that the step led to", [sent, "one"], [sent, "two"], [step, "one"], "one"],
  ["nothing without the file that was in it", [sent, "file"], [step, null], null],
  [
    "nothing when it could be either",
    [sent, "one"],
    [sent, "two"],
    [step, "one"],
    [step, "two"],
    [step, null],
    null,
  ],
])("a reload after a step back sends %s", (_what, ...steps) => {
  const forms = new SentForms();
  /** Answers what goes out in place of a form that the browser has forgotten. */
  const go = (type: string, request: Request) => {
    // Has to come first: it notes the request, and `isSentAgain` then reads that note.
    const restored = forms.restored(type, request);
    return forms.isSentAgain(type, request) ? null : restored && atob(restored.postData);
  };
  // Taken off before the loop, which would otherwise play it as a step.
  const expected = steps.pop();
  for (const [type, text] of steps as [string, string | null][]) go(type, order(text));
  expect(go(reload, order(null))).toBe(expected);
});
