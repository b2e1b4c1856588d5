import { expect, it } from "vitest";
import { rewriteMisread } from "./misread-amount.ts";

it.each([
  ["7310.20", "731.020,00 €", "7310,20"],
  ["7310,20", "$731,020", "7310.20"],
  ["-12.50", "-1.250", "-12,50"],
  ["0.99", "099", "0,99"],
  ["1,234.56", "1,23 €", "1234,56"],
  ["7.5", "R$ 0,75", "7,50"],
])("writes %s, which a field shows as %s, as %s", (text, shown, otherText) => {
  expect(rewriteMisread(text, shown)).toBe(otherText);
});

it.each([
  ["7310.20", "7.310,20 €"],
  ["0.99", "$.99"],
  ["12.5", "12.500 kg"],
  ["12.34", "12.3"],
  ["7.5", "8 %"],
  ["7.5", "7"],
  ["9.30", "09:30:00"],
  ["04.02", "04/02/____"],
  ["Version 1.5", "version15"],
  ["731020", "7.310,20"],
  ["7.5", ""],
])("leaves %s alone where a field shows %s", (text, shown) => {
  expect(rewriteMisread(text, shown)).toBeNull();
});
