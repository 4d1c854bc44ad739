import { expect, it } from "vitest";
import { plainDecimal, plainNumber, stepDecimal } from "./decimal";

it.each([
  ["0,5", "0.5"],
  [" 1.25 ", "1.25"],
  [",5", "0.5"],
  ["5.", "5"],
  ["−3", "-3"],
  ["", ""],
  ["1'234.50", "1234.50"],
  ["1.234,50", "1234.50"],
  ["12,345,678.9", "12345678.9"],
  ["1 234,5", "1234.5"],
  // The number with the invisible marks that some calculators copy along with it.
  ["\u202d1234.5\u202c", "1234.5"],
  // These texts can be read in more than one way, or aren't numbers.
  ["1.234.567", null],
  ["12,34.5", null],
  ["1.234'567,8", null],
  ["1e5", null],
  ["-", null],
  ["0.1 BTC", null],
])("the text %j is read as %j", (text, plain) => expect(plainDecimal(text)).toBe(plain));

it.each([
  ["0.1", 0.2, 1, undefined, undefined, "0.3"],
  ["1.08125", 0.0001, -1, undefined, undefined, "1.08115"],
  ["0.02", 0.01, -10, 0.01, undefined, "0.01"],
  ["", 0.01, 1, 0.01, 50, "0.01"],
  ["5", 1e-8, 1, undefined, undefined, "5.00000001"],
])("%j is changed by a step of %d, %d times", (value, step, count, min, max, next) =>
  expect(stepDecimal(value, step, count, min, max)).toBe(next),
);

it("small numbers have no exponent", () => expect([plainNumber(1e-7), plainNumber(1.5)]).toEqual(["0.0000001", "1.5"]));
