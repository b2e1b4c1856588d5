const SIGNATURES: readonly (readonly [new (...arguments_: never[]) => Error, string])[] = [
  [AggregateError, "aggregate_error"],
  [TypeError, "type_error"],
  [RangeError, "range_error"],
  [ReferenceError, "reference_error"],
  [SyntaxError, "syntax_error"],
  [URIError, "uri_error"],
  [EvalError, "eval_error"],
  [Error, "error"],
];

/** The word for a failure's kind; never its text. */
export function normalizedCrashFingerprintSignature(failure: unknown): string {
  return SIGNATURES.find(([kind]) => failure instanceof kind)?.[1] ?? "unknown";
}

const REASONS = ["crashed", "oom", "killed", "launch_failed", "integrity_failure", "abnormal_exit"];

/** The word for why a process of the engine ended. */
export function normalizedCrashFingerprintReason(reason: string): string {
  const word = reason.toLowerCase().replaceAll("-", "_");
  return REASONS.includes(word) ? word : "unknown";
}
