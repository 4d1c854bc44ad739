import { expect, test } from "vitest";
import { normalizeBridgePosition } from "../../../state/accounts/mt-position";
import { foundIn, isDealOf, type Learned, type SentCommand } from "./command-traces";

const ORDER: SentCommand = {
  account: "A",
  action: "order",
  symbol: "EURUSD",
  side: "buy",
  size: 0.1,
  before: { 1: 0.2 },
};
const CLOSE: SentCommand = { ...ORDER, action: "close", ticket: "1", size: 0.2 };
const PART: SentCommand = { ...CLOSE, action: "part", size: 0.1 };
const STOP: SentCommand = { ...CLOSE, action: "modify", level: { kind: "sl", price: 1.09 } };
const OLD = { ticket: "1", volume: 0.2 };
const NEW = { ticket: "2", volume: 0.1 };
const RAN = { ran: true };

test.each<[string, SentCommand, object[], Learned | undefined]>([
  ["an order, by a new position of its size", ORDER, [OLD, NEW], RAN],
  ["an order, by nothing new", ORDER, [OLD], undefined],
  ["an order, by a position of another size", ORDER, [OLD, { ...NEW, volume: 0.3 }], undefined],
  ["an order, by a position of the other side", ORDER, [OLD, { ...NEW, type: "sell" }], undefined],
  ["an order, where lots net, by as much more of its side", ORDER, [{ ...OLD, volume: 0.3 }], RAN],
  [
    "an order, where lots net, by less of the other side",
    { ...ORDER, side: "sell" },
    [{ ...OLD, volume: 0.1 }],
    undefined,
  ],
  ["an order against a position that is gone", { ...ORDER, side: "sell", size: 0.2 }, [], undefined],
  ["an order, when nobody knows what there was before", { ...ORDER, before: null }, [OLD, NEW], undefined],
  ["a close, by its position that is gone", CLOSE, [NEW], RAN],
  ["a close, by its position that is there", CLOSE, [OLD], undefined],
  ["a part, by as much less", PART, [{ ...OLD, volume: 0.1 }], RAN],
  ["a part, by more than that", PART, [{ ...OLD, volume: 0.05 }], undefined],
  ["a part, by as much as before", PART, [OLD], undefined],
  ["a part, of a position that is gone", PART, [], null],
  ["a stop, by where it lies", STOP, [{ ...OLD, sl: 1.09 }], RAN],
  ["a stop that lies elsewhere", STOP, [{ ...OLD, sl: 1.08 }], undefined],
  ["a stop, of a position that is gone", STOP, [], null],
])("what the account's positions tell of %s", (_, sent, list, expected) => {
  expect(foundIn(rows(list), { sent, others: 0 })).toEqual(expected);
});

test("the position of an equal order isn't taken for that of the unclear one", () => {
  expect(foundIn(rows([OLD, NEW]), { sent: ORDER, others: 1 })).toBeUndefined();
  expect(foundIn(rows([OLD, NEW, { ...NEW, ticket: "3" }]), { sent: ORDER, others: 1 })).toEqual(RAN);
});

test.each([
  ["a buy", ORDER, { type: 0 }, true],
  ["a sale", ORDER, { type: 1 }, false],
  ["a larger buy", ORDER, { type: 0, volume: 0.2 }, false],
  ["a sale, of a part that closes a buy", PART, { type: 1 }, true],
])("whether a deal may be the command's: %s", (_, sent, deal, expected) => {
  expect(isDealOf(sent, { symbol: "EURUSD", volume: 0.1, ...deal })).toBe(expected);
});

const rows = (list: object[]) =>
  list.map((each) => normalizeBridgePosition({ symbol: "EURUSD", type: "buy", ...each }, "A", null));
