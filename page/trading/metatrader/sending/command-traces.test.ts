import { expect, test } from "vitest";
import { type MtPosition, normalizeBridgePosition } from "../../../state/accounts/mt-position";
import { hasNetted, hasRun, isDealOf, type SentCommand } from "./command-traces";

const ORDER: SentCommand = {
  account: "A",
  action: "order",
  symbol: "EURUSD",
  side: "buy",
  size: 0.1,
  before: [{ ticket: "1", symbol: "EURUSD", side: "buy", lots: 0.2 }],
};
const rows = (...list: object[]): MtPosition[] =>
  list.map((each) => normalizeBridgePosition({ symbol: "EURUSD", type: "buy", volume: 0.1, ...each }, "A", null));
const OLD = { ticket: "1", volume: 0.2 };
const SOLD = { ...ORDER, before: [{ ticket: "1", symbol: "EURUSD", side: "sell", lots: 0.1 }] };
const POSITION = { ...ORDER, ticket: "1" };

test.each<[string, SentCommand, MtPosition[], boolean]>([
  ["a new position of its size", ORDER, rows(OLD, { ticket: "2" }), true],
  ["only the positions from before", ORDER, rows(OLD), false],
  ["a position of another size", ORDER, rows(OLD, { ticket: "2", volume: 0.3 }), false],
  ["a position of the other side", ORDER, rows(OLD, { ticket: "2", type: "sell" }), false],
  ["an account that nets has grown", ORDER, rows({ ticket: "1", volume: 0.3 }), true],
  ["nobody knows what there was before", { ...ORDER, before: null }, rows(OLD, { ticket: "2" }), false],
  ["the closed position is gone", { ...POSITION, action: "close" }, rows(), true],
  ["the position to close is there", { ...POSITION, action: "close" }, rows(OLD), false],
  ["it is smaller", { ...POSITION, action: "part" }, rows({ ticket: "1", volume: 0.1 }), true],
  ["it is as large as it was", { ...POSITION, action: "part" }, rows(OLD), false],
  [
    "the stop lies where it was sent",
    { ...POSITION, action: "modify", level: { kind: "sl", price: 1.09 } },
    rows({ ...OLD, sl: 1.09 }),
    true,
  ],
])("whether a command has run: %s", (_, sent, now, expected) => {
  expect(hasRun(sent, now)).toBe(expected);
});

test.each<[string, SentCommand, MtPosition[], boolean]>([
  [
    "the account has lost them from its sale",
    { ...SOLD, size: 0.04 },
    rows({ ticket: "1", type: "sell", volume: 0.06 }),
    true,
  ],
  ["it has turned its sale round", { ...SOLD, size: 0.3 }, rows({ ticket: "2", volume: 0.2 }), true],
  ["it has lost its sale", SOLD, rows(), true],
  [
    "a sale is gone that its stop may have closed",
    { ...SOLD, before: [{ ticket: "1", symbol: "EURUSD", side: "sell", lots: 0.1, hasExit: true }] },
    rows(),
    false,
  ],
  [
    "a sale is gone from an account that doesn't net",
    { ...SOLD, before: [...SOLD.before, { ticket: "2", symbol: "EURUSD", side: "buy", lots: 0.2 }] },
    rows({ ticket: "2", volume: 0.2 }),
    false,
  ],
  ["a sale is gone that was twice as large", { ...SOLD, size: 0.05 }, rows(), false],
])("whether an order has run against the held position: %s", (_, sent, now, expected) => {
  expect(hasNetted(sent, now)).toBe(expected);
});

test("the position of an equal order isn't taken for that of the unclear one", () => {
  expect(hasRun(ORDER, rows(OLD, { ticket: "2" }), 1)).toBe(false);
  expect(hasRun(ORDER, rows(OLD, { ticket: "2" }, { ticket: "3" }), 1)).toBe(true);
});

test.each([
  ["a buy that opens", { type: 0, entry: 0 }, "buy", true],
  ["a sale", { type: 1, entry: 0 }, "buy", false],
  ["a buy that closes, though nothing was sold before", { type: 0, entry: 1 }, "buy", false],
  ["a buy that closes what was sold before", { type: 0, entry: 1 }, "sell", true],
  ["a buy that turns a sale round", { type: 0, entry: 2 }, "sell", true],
])("whether a deal may be the order's, on accounts that net too: %s", (_, deal, held, expected) => {
  const before = [{ ticket: "1", symbol: "EURUSD", side: held, lots: 0.2 }];
  expect(isDealOf({ ...ORDER, before }, { symbol: "EURUSD", volume: 0.1, ...deal })).toBe(expected);
});
