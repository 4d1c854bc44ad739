import { describe, expect, it } from "vitest";
import { FuturesBook, type HoldSide } from "./futures-book";
import { SpotBook } from "./spot-book";

const HOUR = 3_600_000;

describe("a futures account", () => {
  function open(marks: Record<string, number> = { AUSDT: 100 }) {
    const book = new FuturesBook(1000, (symbol) => marks[symbol] ?? 0, 0);
    const fill = (action: "open" | "close", holdSide: HoldSide, size: number, price: number, symbol = "AUSDT") =>
      book.fill({ symbol, holdSide, action, size, price, feeRate: 0.001, at: 0 });
    const record = (holdSide: HoldSide, symbol = "AUSDT") => {
      const position = book.position(symbol, holdSide);
      return position && book.record(position, position.size);
    };
    return { book, fill, record, marks };
  }

  it("opening more changes the average price, and closing realises the profit, both with fees", () => {
    const { book, fill, record, marks } = open();
    fill("open", "long", 3, 100);
    fill("open", "long", 1, 120);
    expect(record("long")).toMatchObject({ size: 4, openPriceAvg: 105, marginSize: 42, deductedFee: 0.42 });
    marks.AUSDT = 110;
    fill("close", "long", 2, 110);
    expect(record("long")).toMatchObject({ size: 2, achievedProfits: 10, unrealizedPL: 10, deductedFee: 0.64 });
    expect(book.wallet).toBeCloseTo(1000 + 10 - 0.64, 10);
    // Closing removes the newest entries first: the whole second entry and a part of the first.
    expect(book.position("AUSDT", "long")?.entries).toMatchObject([{ preis: 100, menge: 2, gebuehr: 0.2 }]);
    fill("close", "long", 2, 90);
    expect(record("long")).toBeUndefined();
    expect(book.wallet).toBeCloseTo(1000 + 10 - 30 - 0.64 - 0.18, 10);
  });

  it("closing at the break-even price gives neither profit nor loss", () => {
    const { book, fill, record } = open();
    const feeRate = 0.0006;
    fill("open", "short", 5, 100);
    fill("close", "short", 1, 97);
    const price = record("short")?.breakEvenPrice ?? 0;
    book.fill({ symbol: "AUSDT", holdSide: "short", action: "close", size: 4, price, feeRate, at: 0 });
    expect(book.wallet).toBeCloseTo(1000, 5);
  });

  it("long and short can be open together, and the long side pays funding every eight hours", () => {
    const { book, fill, record } = open();
    fill("open", "long", 2, 100);
    fill("open", "short", 5, 100);
    book.fund(7 * HOUR);
    expect(record("long")?.totalFee).toBe(0);
    book.fund(17 * HOUR);
    expect([record("long")?.totalFee, record("short")?.totalFee]).toEqual([-0.04, 0.1]);
  });

  it.each([
    ["long", 90.4, 90.41, 90.39],
    ["short", 109.6, 109.59, 109.61],
  ] as const)("liquidating an isolated %s position costs only its margin", (side, price, before, beyond) => {
    const { book, fill, record, marks } = open();
    fill("open", side, 10, 100);
    expect(record(side)?.liquidationPrice).toBeCloseTo(price, 8);
    marks.AUSDT = before;
    expect(book.liquidate()).toHaveLength(0);
    marks.AUSDT = beyond;
    expect(book.liquidate()).toHaveLength(1);
    expect(book.wallet).toBeCloseTo(1000 - 1 - 100, 8);
  });

  it("a crossed position uses the whole balance, so its liquidation price depends on the other positions", () => {
    const { book, fill, record, marks } = open({ AUSDT: 500, BUSDT: 10 });
    book.setTerms("AUSDT", "crossed", 10, false);
    book.setTerms("BUSDT", "crossed", 10, false);
    book.wallet = 1000 + 5;
    fill("open", "long", 10, 500);
    expect(record("long")?.liquidationPrice).toBeCloseTo(401.606, 3);
    fill("open", "short", 20, 10, "BUSDT");
    marks.BUSDT = 15;
    const price = record("long")?.liquidationPrice ?? 0;
    expect(price).toBeGreaterThan(410);
    marks.AUSDT = price + 0.1;
    expect(book.liquidate()).toHaveLength(0);
    marks.AUSDT = price - 0.1;
    expect(book.liquidate()).toHaveLength(2);
    expect(book.wallet).toBeGreaterThan(0);
  });

  it("margin mode and leverage can't be changed if the open positions don't allow it", () => {
    const { book, fill } = open();
    fill("open", "long", 50, 100);
    expect(() => book.setTerms("AUSDT", "isolated", 2, false)).toThrow("insufficient_balance");
    expect(() => book.setTerms("AUSDT", "crossed", 10, false)).toThrow("exchange_error");
    expect(book.termsOf("AUSDT")).toMatchObject({ marginMode: "isolated", leverage: { long: 10 } });
    book.termsOf("BUSDT").leverage.short = 3;
    expect(() => book.setTerms("BUSDT", "crossed", 10, true)).toThrow("exchange_error");
  });
});

it("the spot fee is taken from the currency that the trade brings in", () => {
  const book = new SpotBook(1000);
  const trade = { symbol: "AUSDT", coin: "A", price: 100, feeRate: 0.001, at: 0 };
  book.fill({ ...trade, side: "buy", size: 2 });
  expect(Object.fromEntries(book.coins)).toEqual({ A: 1.998, USDT: 800 });
  book.fill({ ...trade, side: "sell", size: 1 });
  expect(Object.fromEntries(book.coins)).toEqual({ A: 0.998, USDT: 899.9 });
});
