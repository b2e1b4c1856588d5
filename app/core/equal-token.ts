import { timingSafeEqual } from "node:crypto";

/** Whether two secrets are the same, in a time that tells nothing about them. An empty one equals nothing. */
export function equalToken(one: string, other: string): boolean {
  const [left, right] = [Buffer.from(one), Buffer.from(other)];
  return left.length > 0 && left.length === right.length && timingSafeEqual(left, right);
}
