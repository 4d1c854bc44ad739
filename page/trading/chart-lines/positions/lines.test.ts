import { expect, test } from "vitest";
import { priceDigits } from "../../../state/accounts/symbols/price-digits";
import type { CryptoPosition, PositionTpslPlan } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { type PositionLinesInput, positionLines } from "./position-lines";
import { type TpslLinesInput, tpslLines } from "./tpsl-lines";
import { tranchesOf } from "./tranche-lines";

const LONG: CryptoPosition = {
  symbol: "BTCUSDT",
  holdSide: "long",
  size: 2,
  available: 2,
  openPriceAvg: 100,
  markPrice: 110,
  leverage: 10,
  marginMode: "crossed",
  unrealizedPL: 20,
};
const SHORT: CryptoPosition = { ...LONG, holdSide: "short", size: 1, openPriceAvg: 120, unrealizedPL: 10 };
const all = { menge: true, gv: true, hebel: true, einstieg: true };
const none = () => {};

const levels = (positions: CryptoPosition[], change: Partial<PositionLinesInput> = {}) =>
  positionLines({
    pair: "BTCUSDT",
    positions,
    mark: 111,
    lastClose: 110,
    digits: 2,
    fields: all,
    place: "links",
    preview: null,
    t,
    onClose: none,
    ...change,
  }).lines;
const labels = (lines: readonly { label?: string }[] | undefined) => lines?.map(({ label }) => label) ?? [];

test("an entry's label shows the chosen fields with the current profit, and includes a break-even price close to it", () => {
  const { cryptoEntries, cryptoBreakEvens } = levels([{ ...LONG, breakEvenPrice: 100.1 }]);
  expect(labels(cryptoEntries)).toEqual(["Long 2 · BE 100.10 · +22.00 USDT · 10× · Ø 100.00"]);
  expect(labels(cryptoBreakEvens)).toEqual([]);
  const short = levels([{ ...LONG, unrealizedPL: undefined as never }], {
    fields: { ...all, menge: false, hebel: false },
  });
  expect(labels(short.cryptoEntries)).toEqual(["Long · — USDT · Ø 100.00"]);
});

test("positions on both sides have a common break-even price, and one line for a common liquidation price", () => {
  const both = [LONG, SHORT].map((position) => ({
    ...position,
    breakEvenPrice: position.openPriceAvg + 5,
    liquidationPrice: 55,
  }));
  const { cryptoBreakEvens, liquidations } = levels(both);
  expect(cryptoBreakEvens?.map(({ id }) => id)).toEqual([
    "crypto-be-BTCUSDT-long",
    "crypto-be-BTCUSDT-short",
    "crypto-be-BTCUSDT-gesamt",
  ]);
  expect(liquidations).toMatchObject([{ label: "LIQ 55.00 · 50.0 %", titleText: t("chart.liqGemeinsam") }]);
});

test.each([0.0000183, 0.00234, 0.32, 95_400])(
  "all levels of a coin worth %d are shown with enough decimals",
  (price) => {
    const position = { ...LONG, openPriceAvg: price, liquidationPrice: 0.904 * price, breakEvenPrice: 1.01 * price };
    const digits = priceDigits("PEPEUSD", null, price);
    const { cryptoEntries, cryptoBreakEvens, liquidations } = levels([position], { lastClose: 0, digits });
    const stop = exits({ positions: [{ ...position, stopLoss: 0.98 * price }], plans: null, digits });
    const shown = [...labels(cryptoEntries), ...labels(cryptoBreakEvens), ...labels(liquidations), stop[0]?.[0]];
    const prices = shown.map((label) => Number(/(?:Ø|BE|LIQ|SL) ([\d.]+)/.exec(String(label))?.[1]));
    const parts = prices.map((read) => Number((read / price).toFixed(3)));
    expect(parts).toEqual([1, 1.01, 0.904, 0.98]);
  },
);

const PLAN: PositionTpslPlan = {
  orderId: "1",
  symbol: "BTCUSDT",
  planType: "loss_plan",
  triggerPrice: 90,
  size: 0.6,
  holdSide: "long",
  holdSideConfirmed: true,
};
const exits = (change: Partial<TpslLinesInput>) =>
  tpslLines({
    positions: [LONG],
    plans: [PLAN],
    draft: null,
    previews: {},
    hasRule: true,
    isBusy: () => false,
    digits: 2,
    t,
    onDrag: none,
    onDragEnd: none,
    onRemove: none,
    ...change,
  }).map(({ label, draggable, onRemove }) => [label, draggable, onRemove !== undefined]);

test.each<[string, Partial<TpslLinesInput>, [string, boolean, boolean]]>([
  ["a part of the position", {}, ["SL 90.00 · −6.00 USDT · 30%", true, true]],
  ["being dragged", { previews: { 1: 95 } }, ["SL 95.00 · −3.00 USDT · 30%", true, true]],
  ["being changed", { isBusy: () => true }, ["SL 90.00 · −6.00 USDT · 30%", false, false]],
  ["without the pair's rule", { hasRule: false }, ["SL 90.00 · −6.00 USDT · 30%", false, true]],
  [
    "triggered by the index price",
    { plans: [{ ...PLAN, size: 0, triggerType: "index_price" }] },
    ["SL 90.00 · −20.00 USDT · Index", false, true],
  ],
  ["with positions on both sides", { positions: [LONG, SHORT] }, ["SL Long 90.00 · −6.00 USDT · 30%", true, true]],
  [
    "known only from the position",
    { plans: null, positions: [{ ...LONG, takeProfit: 120 }] },
    ["TP 120.00 · +40.00 USDT", false, false],
  ],
  [
    "a draft",
    { plans: [], draft: { kind: "tp", holdSide: "long", price: 111 } },
    ["TP ? 111.00 · +22.00 USDT", true, true],
  ],
])("the line of a stop or target: %s", (_name, change, line) => expect(exits(change)).toEqual([line]));

test("a plan isn't drawn if its position isn't certain", () => {
  expect(exits({ positions: [LONG, SHORT], plans: [{ ...PLAN, holdSideConfirmed: false }] })).toEqual([]);
});

test("an entry shows its profit after fees, or before fees if the fee rate is unknown", () => {
  const entry = { id: "1", zeitMs: new Date(2026, 0, 1, 9, 5).getTime(), preis: 100, menge: 0.5, gebuehr: 0.1 };
  const side = {
    seite: "long",
    einstiege: [entry],
    positionsGroesse: 1,
    unerklaert: 0,
    historieVollstaendig: true,
  } as const;
  const view = { linien: true, marken: true, groesse: true, liste: false };
  const input = { current: 110, digits: 2, quantityPrecision: undefined, feeRate: 0.001, view, today: 0, t };
  const answer = { seiten: [{ ...side, einstiege: [entry] }] };
  expect(tranchesOf(answer, input)).toMatchObject([
    { label: "01.01., 09:05 Long 0.5 @ 100.00", wert: { text: "+4.85", positiv: true } },
  ]);
  const inList = { ...input, feeRate: null, view: { ...view, liste: true, groesse: false } };
  expect(tranchesOf(answer, inList)).toMatchObject([{ label: "Long", wert: { text: "+5.00" } }]);
});
