import { expect, test } from "vitest";
import { sumOf, wholeSumOf } from "./told";

const row = (name: string, amount: unknown) => ({ name, amount });

test.each([
  ["nothing there", [], [], { sum: 0, missing: [] }],
  ["nothing told", [], ["Bitget"], { sum: null, missing: ["Bitget"] }],
  ["all known", [row("A", 2), row("B", -3)], [], { sum: -1, missing: [] }],
  ["one row without the figure", [row("A", 2), row("B", null)], [], { sum: 2, missing: ["B"] }],
  ["no row with it", [row("A", Number.NaN), row("B", undefined)], [], { sum: null, missing: ["A", "B"] }],
  ["some rows, and others that nobody told", [row("A", 0)], ["Bitget"], { sum: 0, missing: ["Bitget"] }],
  ["one name for two rows", [row("A", 2), row("B", null), row("B", null)], ["B"], { sum: 2, missing: ["B"] }],
])("a sum names what it lacks: %s", (_, rows, missing, expected) => {
  const told = { rows, missing };
  const sum = sumOf(
    told,
    ({ amount }) => amount,
    ({ name }) => name,
  );
  expect(sum).toEqual(expected);
  expect(wholeSumOf(told, ({ amount }) => amount)).toBe(expected.missing.length > 0 ? null : expected.sum);
});
