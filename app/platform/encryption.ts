/** The operating system's credential encryption. */
export interface Encryption {
  /**
   * May change while the application runs (a keychain is unlocked). False where only a built-in password would protect
   * the text.
   */
  readonly isAvailable: boolean;
  /** Throws with a message that the user will read, like `decrypt`. Equal texts need not give equal bytes. */
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
}
