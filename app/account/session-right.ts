import type { CindervaultAccount } from "./cindervault-account.ts";

/**
 * The right to go on with what was begun for a session. Late answers must neither show nor keep anything of a session that
 * has ended meanwhile, by a logout or because the service said so.
 */
export function sessionRight(account: CindervaultAccount, epoch = account.epoch): () => boolean {
  const { tokens } = account.saved;
  return () =>
    account.epoch === epoch && tokens !== null && account.saved.tokens?.sessionId === tokens.sessionId;
}
