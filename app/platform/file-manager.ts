/** Opens files, folders and links in other programs. */
export interface FileManager {
  /**
   * An http, https, mailto, sms or tel address. Resolves when handed over, and brings that program to the front. May
   * reject.
   */
  openLink(address: string): Promise<void>;
  /** Answers an error text, empty when opened. Never rejects. */
  openPath(path: string): Promise<string>;
  revealPath(path: string): void;
}
