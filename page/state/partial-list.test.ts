import { expect, test } from "vitest";
import { sumOf, wholeSumOf } from "./partial-list";

const row = (name: string, amount: unknown) => ({ name, amount });

test.each([
  ["no rows, and nothing is missing", [], [], { sum: 0, missing: [] }],
  ["no rows, because an exchange is missing", [], ["Bitget"], { sum: null, missing: ["Bitget"] }],
  ["every row has a value", [row("A", 2), row("B", -3)], [], { sum: -1, missing: [] }],
  ["one row has no value", [row("A", 2), row("B", null)], [], { sum: 2, missing: ["B"] }],
  ["no row has a value", [row("A", Number.NaN), row("B", undefined)], [], { sum: null, missing: ["A", "B"] }],
  ["one row, and an exchange is missing", [row("A", 0)], ["Bitget"], { sum: 0, missing: ["Bitget"] }],
  ["two rows named B have no value", [row("A", 2), row("B", null), row("B", null)], ["B"], { sum: 2, missing: ["B"] }],
])("a sum says what is missing: %s", (_, rows, missing, expected) => {
  const told = { rows, missing };
  const sum = sumOf(
    told,
    ({ amount }) => amount,
    ({ name }) => name,
  );
  expect(sum).toEqual(expected);
  expect(wholeSumOf(told, ({ amount }) => amount)).toBe(expected.missing.length > 0 ? null : expected.sum);
});
