/*
 * Checks the rules for trading on the chart by calling their functions with plain values: reading
 * open orders, choosing limit or stop, turning typed amounts into coins, limiting margin, and
 * resolving requests to close. The tables mostly patch a valid base object, so a row shows just
 * the field that decides its result. Times are passed in as numbers, so no test waits for a real
 * clock.
 */
import { expect, test } from "vitest";
import type { CryptoOpenOrder, CryptoPosition, CryptoSymbolRule } from "../../state/server/crypto-types";
import { resolveCloseRequest } from "../crypto/acts/close-requests";
import { openSize, parseFuturesLimitOrderLines, parsePlanOrderLines } from "../crypto/orders/order-lines";
import { parseChartAmount } from "./amount";
import { closeAmountForPercent, limitOrStop } from "./drafts";
import { checkMarginUse, isFreshAccount } from "./margin";
import { tradableSize } from "./tradable-size";

/**
 * With no `tradeSide` and no `reduceOnly`, this buy counts as opening a long. Tests spread it into
 * new objects, so one case can't affect another.
 */
const ORDER: CryptoOpenOrder = {
  orderId: "7",
  symbol: "BTCUSDT",
  market: "futures",
  orderType: "limit",
  side: "buy",
  price: "25000",
  size: "0.3",
};

// A reduce-only buy closes a short, because buying back is what ends one. Plain objects inherit a
// `constructor` property, so that row makes sure an unknown side isn't matched by an inherited
// name.
test.each([
  [{ side: "buy" }, "oeffnen long"],
  [{ side: "SELL", tradeSide: "Open" }, "oeffnen short"],
  [{ side: "buy", reduceOnly: true }, "schliessen short"],
  [{ side: "sell", tradeSide: "close" }, "schliessen long"],
  [{ side: "close_long" }, "schliessen long"],
  [{ side: "close_short" }, "schliessen short"],
  [{ side: "constructor" }, undefined],
  [{ market: "spot" }, undefined],
  [{ symbol: "ETHUSDT" }, undefined],
  [{ price: null }, undefined],
])("an open order %o is drawn as %s", (patch, expected) => {
  const [line] = parseFuturesLimitOrderLines([{ ...ORDER, ...patch } as CryptoOpenOrder], "BTCUSDT");
  // Without a parsed line, `line &&` passes on undefined, which is what the rejected rows expect.
  expect(line && `${line.art} ${line.seite}`).toBe(expected);
});

test("an unreadable order doesn't hide the others, and the filled part of an order doesn't count as open", () => {
  const orders = [null as unknown as CryptoOpenOrder, { ...ORDER, filledSize: "0.1" }];
  // In floating point, 0.3 - 0.1 is 0.19999999999999998, and `toEqual` compares numbers exactly.
  // The open size must therefore be freed of rounding errors.
  expect(parseFuturesLimitOrderLines(orders, "BTCUSDT").map(openSize)).toEqual([0.2]);
  // An execution price of 0 must be read as no price, and the order type must come out in lower
  // case.
  const plan = { ...ORDER, triggerPrice: "24000", orderType: "Limit", executePrice: 0 };
  expect(parsePlanOrderLines([plan], "BTCUSDT")).toMatchObject([
    { id: "p:7", trigger: 24000, orderType: "limit", executePrice: null },
  ]);
});

// A last price of 0 counts as unknown. That is why the last row gives "limit", although a short at
// 99 below a known price of 100 is a stop.
test.each([
  ["long", 99, 100, "limit"],
  ["long", 101, 100, "stop"],
  ["short", 101, 100, "limit"],
  ["short", 99, 100, "stop"],
  ["short", 99, 0, "limit"],
] as const)("a %s order at %d waits at a price of %d as %s", (side, price, last, kind) => {
  expect(limitOrStop(side, price, last)).toBe(kind);
});

test("closing 100 % leaves nothing, and closing 50 % isn't rounded down by one step too many", () => {
  const rule = { quantityPrecision: 3, sizeStep: 0.001 } as CryptoSymbolRule;
  const closed = (held: number, percent: number) => tradableSize(closeAmountForPercent(held, percent) ?? 0, rule);
  // Half of 0.119 is 0.0595, which lies between two steps of 0.001, so it is cut to 0.059. The
  // other two results lie exactly on a step and must not lose one to floating-point error.
  expect([closed(0.119, 100), closed(0.238, 50), closed(0.119, 50)]).toEqual(["0.119", "0.119", "0.059"]);
});

const ACCOUNT = { marginMode: "crossed", leverage: { cross: 10 }, verfuegbarUsd: 1000, equityUsd: 1000 };

// An amount in USD is the margin, not the position: 50 USD times a leverage of 10, divided by the
// price of 25,000, is 0.02 coins. Without an account the leverage is missing, so USD can't be
// converted, while coins still can. The tiny amount must stay in plain digits, where JavaScript
// would print 1e-7.
test.each([
  ["50", "usd", ACCOUNT, "0.02"],
  ["50", "usd", null, undefined],
  ["0.015", "coin", null, "0.015"],
  ["0.0000001", "coin", null, "0.0000001"],
  ["1,5", "coin", null, "1.5"],
  ["0.015 BTC", "coin", null, undefined],
  // This could mean one dollar or a thousand dollars.
  ["1.000", "usd", ACCOUNT, undefined],
  ["", "coin", null, undefined],
  ["-1", "coin", null, undefined],
] as const)("the amount %s in %s with the account %o is %s coins", (text, unit, account, coins) => {
  const amount = parseChartAmount(text, "long", 25_000, { unit, account, quantityPrecision: 3 });
  expect(amount.ok ? amount.menge : undefined).toBe(coins);
});

// The margin is the position divided by 10. So 5000 needs 500, exactly half of the equity, and
// still passes; 6000 needs 600 and asks; 11,000 needs 1100, more than is available. Missing equity
// leads to a question, but missing available funds block.
test.each([
  [{ positionUsd: 4000 }, "ok"],
  [{ positionUsd: 6000 }, "nachfragen"],
  [{ positionUsd: 5000 }, "ok"],
  [{ positionUsd: 4000, equityUsd: null }, "nachfragen"],
  [{ positionUsd: 11_000 }, "blockieren zuGross"],
  [{ positionUsd: 4000, verfuegbarUsd: null }, "blockieren unbekannt"],
  [{ positionUsd: 4000, hebel: null }, "blockieren unbekannt"],
  [{ positionUsd: 0 }, "blockieren unbekannt"],
])("with 1000 USD and a leverage of 10, %o gives %s", (use, expected) => {
  const check = checkMarginUse({ hebel: 10, verfuegbarUsd: 1000, equityUsd: 1000, ...use });
  // Only a blocked check has `grund`. For the others the expression is false and gets filtered
  // out, which leaves a single word.
  expect([check.art, "grund" in check && check.grund].filter(Boolean).join(" ")).toBe(expected);
});

test("the data of an account is current for 30 seconds", () => {
  // The limit of 30,000 ms is inclusive. An age of -1 means a reading from the future, which must
  // not pass as current.
  const ages = [0, 30_000, 30_001, -1].map((age) => isFreshAccount(50_000, 50_000 + age));
  expect([...ages, isFreshAccount(null, 0)]).toEqual([true, true, false, false, false]);
});

// No amount means the whole position, and 0.4 is capped at the 0.3 held. An unreadable or zero
// amount resolves to nothing instead of falling back to everything. A given `cTime` must match
// that of the position; null accepts any.
test.each([
  [{}, "0.3"],
  [{ menge: "0.1" }, "0.1"],
  [{ menge: "0.4" }, "0.3"],
  [{ menge: "all" }, undefined],
  [{ menge: "" }, undefined],
  [{ menge: "0" }, undefined],
  [{ menge: "0.00000000000005" }, "0.00000000000005"],
  [{ cTime: 5 }, "0.3"],
  [{ cTime: 6 }, undefined],
  [{ holdSide: "short" }, undefined],
  [{ exchange: "mexc" }, undefined],
] as const)("a request to close %o closes %s", (patch, menge) => {
  // This sum is 0.30000000000000004, so the expected "0.3" also shows that rounding dust is
  // removed.
  const position = { symbol: "BTCUSDT", holdSide: "long", available: 0.1 + 0.2, size: 0.3, cTime: 5 } as CryptoPosition;
  const request = { exchange: "bitget", symbol: "BTCUSDT", holdSide: "long", cTime: null, ...patch } as const;
  const own = { exchangeId: "bitget", exSym: "BTCUSDT", positionen: [position] };
  expect(resolveCloseRequest(request, own)?.menge).toBe(menge);
});
