import { beforeEach, expect, test } from "vitest";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { MakerEntryStore } from "../maker-store";
import { keepRule } from "../pair/kept-rules";
import { closeTerms } from "./close-position";
import { positionToClose } from "./closing-order";

const RULE = { pricePrecision: 1, quantityPrecision: 3, minTradeAmount: 0.001, minTradeUsdt: 5, sizeStep: 0.001 };
const STEPS = { ...RULE, quantityPrecision: 0, sizeStep: 10, minTradeAmount: 10 };

beforeEach(() => MakerEntryStore.getState().zurueck());

test.each([
  [0.015, undefined, RULE, "0.015"],
  [0.015, "0.0075", RULE, "0.007"],
  [0.015, "0.0075", { ...RULE, minTradeAmount: 0.01 }, "cryptoTrade.err.tooSmall"],
  [150, "37.5", STEPS, "30"],
  [150, undefined, STEPS, "150"],
  [30, "7.5", STEPS, "cryptoTrade.err.tooSmall"],
  // A target has closed a part of the position since the user typed the amount.
  [0.1, "0.2", RULE, "0.1"],
  [0.1 + 0.2, undefined, RULE, "0.3"],
  [0, undefined, RULE, "chart.positionHeld"],
  [0.3, "all", RULE, "cryptoTrade.err.amountInvalid"],
])("if %s coins are free, a close of %s with the rule %o gives %s", (available, menge, rule, size) => {
  keepRule("okx", "BTCUSDT", "futures", rule);
  const terms = closeTerms(
    { symbol: "BTCUSDT", holdSide: "long", available },
    { exchange: "okx", ...(menge && { menge }) },
  );
  expect(terms.ok ? terms.body.size : terms.fault).toBe(size);
});

test.each([
  ["5", "5", true],
  ["5", "9", false],
  ["5", undefined, false],
  [null, "9", true],
])("a request to close the position opened at %s finds one that was opened at %s: %s", (cTime, openedAt, isMeant) => {
  const held = { symbol: "BTCUSDT", holdSide: "long", available: 1, cTime: openedAt } as CryptoPosition;
  const found = positionToClose([held], { symbol: "BTCUSDT", holdSide: "long", cTime });
  expect(found !== undefined).toBe(isMeant);
});
