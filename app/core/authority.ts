/** The right to act. Its holder asks after every wait, and changes nothing more once the right is lost. */
export interface Authority {
  readonly isCurrent: () => boolean;
}
