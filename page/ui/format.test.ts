import { expect, test } from "vitest";
import { formatAge, formatGrouped, formatLots, formatMoney, formatPercent, formatPrice, formatProfit } from "./format";

test.each([
  [formatMoney(1234567.891), "1'234'567.89"],
  [formatMoney(-1234.5), "-1'234.50"],
  [formatMoney(-0.5), "-0.50"],
  [formatMoney(999.999), "1'000.00"],
  [formatMoney(null), "—"],
  [formatMoney(Number.NaN), "—"],
  [formatProfit(1250), "+1'250.00"],
  [formatProfit(-80.5), "−80.50"],
  [formatProfit(-0.001), "+0.00"],
  [formatGrouped(-95400.1, 2), "-95,400.10"],
  [formatGrouped(-0.001, 2), "0.00"],
  [formatLots(0.1), "0.10"],
  [formatLots(0.1 + 0.2), "0.30"],
  [formatLots(0.005), "0.005"],
  [formatPrice(-37.63, 2), "−37.63"],
  [formatPrice(117563.3, 2), "117563.30"],
  [formatPrice(0.00000012), "0.00000012"],
  [formatPrice(0.1 + 0.2), "0.3"],
  [formatPrice(undefined, 5), "—"],
  [formatPercent(12.345), "12.3 %"],
  [formatAge(59_999), "59 s"],
  [formatAge(7_300_000), "2 h"],
  [formatAge(-5), "0 s"],
])("%s", (shown, text) => expect(shown).toBe(text));
