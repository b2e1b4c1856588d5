export interface Clipboard {
  copyText(text: string): void;
}
