import { expect, it } from "vitest";
import { type NumberRules, readTyped } from "./typed";

const USD: NumberRules = { decimals: 2, min: 0 };

it.each<[string, NumberRules, number | string]>([
  ["", USD, "empty"],
  ["100,5", USD, 100.5],
  ["1.234,50", USD, 1234.5],
  ["1000", USD, 1000],
  ["1.000", USD, "twoMeanings"],
  ["10,000", USD, "twoMeanings"],
  ["0.1234", USD, "decimals"],
  ["100 $", USD, "unreadable"],
  ["-1", USD, "tooSmall"],
  ["6", { max: 5 }, "tooLarge"],
  // Without a rule for the decimals, a number can have three decimals.
  ["0.125", { min: 0 }, 0.125],
])("the text %j with the rules %j is read as %j", (text, rules, meaning) => {
  const typed = readTyped(text, rules);
  expect(typed.is === "number" ? typed.value : typed.is === "fault" ? typed.why.art : typed.is).toBe(meaning);
});
