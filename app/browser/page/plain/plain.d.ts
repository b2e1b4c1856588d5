import type { PageElement } from "../element/element.js";
import type { RowTools } from "../rows/rows.js";

export interface PlainElement {
  readonly tagName: string;
  readonly role: string;
  readonly name: string;
  readonly disabled: boolean;
}
export interface PlainDescription {
  readonly text: string;
  readonly elements: readonly PlainElement[];
}
export type PlainPlace =
  | { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
  | "gone"
  | "unavailable";
export declare function findElements(this: PageElement): readonly PageElement[];
export declare function describeElements(make: RowTools, elements: readonly PageElement[]): PlainDescription;
export declare function findPlace(this: PageElement): Promise<PlainPlace>;
export declare function isReachedAt(this: PageElement, x: number, y: number): boolean;
export declare function prepareElement(this: PageElement, action: string, text: string): boolean;
