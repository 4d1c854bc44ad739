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
  ["an order was carried out if there is a new position of its size", ORDER, [OLD, NEW], RAN],
  ["an order stays unclear without a new position", ORDER, [OLD], undefined],
  ["an order stays unclear if the new position has another size", ORDER, [OLD, { ...NEW, volume: 0.3 }], undefined],
  [
    "an order stays unclear if the new position is on the other side",
    ORDER,
    [OLD, { ...NEW, type: "sell" }],
    undefined,
  ],
  ["an order was carried out if the net position grew by its size", ORDER, [{ ...OLD, volume: 0.3 }], RAN],
  [
    "an order stays unclear if the net position on the other side shrank",
    { ...ORDER, side: "sell" },
    [{ ...OLD, volume: 0.1 }],
    undefined,
  ],
  [
    "an order against a position stays unclear if that position is gone",
    { ...ORDER, side: "sell", size: 0.2 },
    [],
    undefined,
  ],
  ["an order stays unclear if the earlier positions are unknown", { ...ORDER, before: null }, [OLD, NEW], undefined],
  ["a close was carried out if its position is gone", CLOSE, [NEW], RAN],
  ["a close stays unclear if its position is still there", CLOSE, [OLD], undefined],
  ["a partial close was carried out if the position shrank by its size", PART, [{ ...OLD, volume: 0.1 }], RAN],
  ["a partial close stays unclear if the position shrank by more", PART, [{ ...OLD, volume: 0.05 }], undefined],
  ["a partial close stays unclear if the position didn't change", PART, [OLD], undefined],
  ["a partial close is over if the position is gone", PART, [], null],
  ["a moved stop was carried out if the stop is at the new price", STOP, [{ ...OLD, sl: 1.09 }], RAN],
  ["a moved stop stays unclear if the stop is at another price", STOP, [{ ...OLD, sl: 1.08 }], undefined],
  ["a moved stop is over if the position is gone", STOP, [], null],
])("%s", (_, sent, list, expected) => {
  expect(foundIn(rows(list), { sent, others: 0 })).toEqual(expected);
});

test("the position of an equal order isn't taken for the position of the unclear order", () => {
  expect(foundIn(rows([OLD, NEW]), { sent: ORDER, others: 1 })).toBeUndefined();
  expect(foundIn(rows([OLD, NEW, { ...NEW, ticket: "3" }]), { sent: ORDER, others: 1 })).toEqual(RAN);
});

test("on a netting account, a change that later orders explain doesn't count as the unclear order's result", () => {
  const turned = { ticket: "2", volume: 0.1 };
  expect(foundIn(rows([turned]), { sent: ORDER, others: 0, otherLots: 0.3 })).toBeUndefined();
  expect(foundIn(rows([NEW, { ticket: "3", volume: 0.3 }]), { sent: ORDER, others: 0, otherLots: 0.3 })).toEqual(RAN);
});

test.each([
  ["a purchase for an order to buy", ORDER, { type: 0 }, true],
  ["a sale for an order to buy", ORDER, { type: 1 }, false],
  ["a larger purchase for an order to buy", ORDER, { type: 0, volume: 0.2 }, false],
  ["a sale for a partial close of a purchase", PART, { type: 1 }, true],
])("returns whether a deal may be a command's result: %s", (_, sent, deal, expected) => {
  expect(isDealOf(sent, { symbol: "EURUSD", volume: 0.1, ...deal })).toBe(expected);
});

const rows = (list: object[]) =>
  list.map((each) => normalizeBridgePosition({ symbol: "EURUSD", type: "buy", ...each }, "A", null));
