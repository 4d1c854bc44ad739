import { afterEach, expect, test } from "vitest";
import type { BrokerSymbol } from "../../types";
import { placeholderSymbol } from "./read-symbols";
import { forgetShownPrices, notePrices } from "./shown-decimals";
import { SymbolListsStore } from "./symbol-lists";
import { findSymbolRecord, symbolTerms, toPriceStep } from "./symbol-records";

const listed = (...symbols: (Partial<BrokerSymbol> & { name: string })[]) => ({
  symbols: symbols.map((symbol) => ({ ...placeholderSymbol(symbol.name), ...symbol })),
  truncated: false,
  error: null,
});
afterEach(() => {
  SymbolListsStore.setState({ lists: new Map() });
  forgetShownPrices();
});

async function termsOf(connectionId: string, symbol: string) {
  const found = await findSymbolRecord(connectionId, symbol);
  return found.art === "ok" ? symbolTerms(found.record, symbol, connectionId) : found.art;
}

test("an account that sends only names uses the volume step of other accounts, but never their limits", async () => {
  const lists = new Map([
    ["elsewhere", listed({ name: "US30" }, { name: "DAX40" }, { name: "EURUSD" })],
    ["a", listed({ name: "US30.m", volume_min: 1, volume_step: 0.2, volume_max: 50 })],
    ["b", listed({ name: "US30", volume_min: 0.01, volume_step: 0.01, volume_max: 20, digits: 1 })],
  ]);
  SymbolListsStore.setState({ lists });
  const UNTOLD = { volumeMin: 0, volumeStep: 0, volumeMax: 0 };
  expect(await termsOf("elsewhere", "US30")).toMatchObject({ ...UNTOLD, likelyStep: 0.2, digits: 2 });
  // No other account lists DAX40 or EURUSD, and only indices have a usual step.
  expect(await termsOf("elsewhere", "DAX40")).toMatchObject({ ...UNTOLD, likelyStep: 0.1 });
  expect(await termsOf("elsewhere", "EURUSD")).toMatchObject({ ...UNTOLD, likelyStep: 0 });
  expect(await termsOf("b", "US30")).toMatchObject({ volumeMin: 0.01, volumeMax: 20, likelyStep: 0.01 });
});

test("a symbol with a point of 1 has no decimals", () => {
  expect(symbolTerms({ ...placeholderSymbol("JP225"), digits: 0, point: 1 }, "JP225", "a")).toMatchObject({
    digits: 0,
  });
  expect(symbolTerms(placeholderSymbol("JP225"), "JP225", "a")).toMatchObject({ digits: 2 });
});

test.each([
  ["no step", 1.09553, 5, 0, 1.09553],
  ["no step for a coin with ten decimals", 0.0000004567, 10, 0, 0.0000004567],
  ["a step finer than the decimals", 1.095534, 5, 1e-9, 1.09553],
  ["a step of a third of a point", 150.1234, 3, 0.0003, 150.123],
  ["a step coarser than the decimals", 21_380.37, 2, 0.25, 21_380.25],
  ["a step that isn't a whole number of points", 100.4, 2, 0.3, 100.5],
  ["a step as large as the price", 1.0955, 5, 1, 1.0955],
  ["a step larger than the price", 0.55, 5, 100, 0.55],
])("a price step neither removes a stop nor moves it far: %s", (_, price, digits, priceStep, sent) => {
  expect(toPriceStep(price, { digits, priceStep })).toBe(sent);
});

test("a price is rounded down if asked, even if the step is finer than the decimals", () => {
  expect(toPriceStep(100.677, { digits: 2, priceStep: 0.001 }, Math.floor)).toBe(100.67);
});

test("an account that only the server can reach uses the price step that another account has for the symbol", async () => {
  const lists = new Map([
    ["relayed", listed({ name: "USD/CHF" }, { name: "XAGUSD.r" })],
    [
      "a",
      listed(
        { name: "USD/JPY", digits: 3, trade_tick_size: 0.001 },
        { name: "USD/CHF", digits: 5, trade_tick_size: 0.00001 },
        { name: "XAGUSD", digits: 3, trade_tick_size: 0.025 },
      ),
    ],
  ]);
  SymbolListsStore.setState({ lists });
  expect(await termsOf("relayed", "USD/CHF")).toMatchObject({ priceStep: 0.00001 });
  expect(await termsOf("relayed", "XAGUSD.r")).toMatchObject({ priceStep: 0.025, digits: 3 });
});

test.each<[string, string, number[], number, number]>([
  ["quarters", "NAS100", [22_677.25, 22_679], 22_677.1, 22_677],
  ["halves", "SPX500", [6512.5, 6513], 6510.31, 6510.5],
  ["whole points", "JP225", [39_504, 39_511], 39_500.4, 39_500],
  ["hundredths, although only two prices are known", "US30", [44_983.11, 44_985.27], 44_980.37, 44_980.37],
  ["hundredths for gold, although both prices are whole by chance", "XAUUSD", [2377, 2378], 2370.37, 2370.37],
])("without another account's record, the prices show the price step: %s", async (_, symbol, prices, stop, sent) => {
  SymbolListsStore.setState({ lists: new Map([["relayed", listed({ name: symbol })]]) });
  notePrices("relayed", symbol, ...prices);
  const terms = await termsOf("relayed", symbol);
  expect(typeof terms === "object" && toPriceStep(stop, terms)).toBe(sent);
});

test("if an account sends only the decimals of an index, its prices show the price step", async () => {
  const lists = new Map([["a", listed({ name: "NAS100", digits: 2, point: 0.01 })]]);
  SymbolListsStore.setState({ lists });
  notePrices("a", "NAS100", 22_677.25, 22_679);
  const terms = await termsOf("a", "NAS100");
  expect(typeof terms === "object" && toPriceStep(22_677.1, terms)).toBe(22_677);
});

test.each<[string, number, number, number, number]>([
  ["GER40.cash", 2, 0.1, 20_693.64, 20_693.6],
  ["SAP.DE", 2, 0.05, 249.33, 249.35],
  ["ZNZ26", 6, 1 / 64, 112.05, 112.046875],
  ["6EZ26", 5, 0.00005, 1.13078, 1.1308],
])(
  "if %s has %d decimals, but a larger price step, the prices show this step",
  async (symbol, digits, step, stop, sent) => {
    SymbolListsStore.setState({ lists: new Map([["a", listed({ name: symbol, digits, point: 10 ** -digits })]]) });
    const price = (at: number) => Number(((Math.round(stop / step) + at) * step).toFixed(digits));
    notePrices("a", symbol, ...[0, 1, 2, 3, 5, 6, 7, 9].map(price));
    const terms = await termsOf("a", symbol);
    expect(typeof terms === "object" && toPriceStep(stop, terms)).toBe(sent);
  },
);

test("after an hour of whole-numbered prices, the first finer price shows the true price step", async () => {
  SymbolListsStore.setState({ lists: new Map([["a", listed({ name: "GER40", digits: 1, point: 0.1 })]]) });
  for (let price = 24_390; price < 24_410; price++) notePrices("a", "GER40", price);
  notePrices("a", "GER40", 24_410.3);
  const terms = await termsOf("a", "GER40");
  expect(typeof terms === "object" && toPriceStep(24_390.4, terms)).toBe(24_390.4);
});

test("an account's own prices show that its price step is coarser than another account's", async () => {
  const finer = listed({ name: "USTEC", digits: 2, point: 0.01, trade_tick_size: 0.01 });
  const lists = new Map([
    ["relayed", listed({ name: "USTEC" })],
    ["a", finer],
  ]);
  SymbolListsStore.setState({ lists });
  notePrices("relayed", "USTEC", ...[0, 0.25, 1.5, 2.75, 3, 3.25, 4.5, 5].map((more) => 22_677 + more));
  const terms = await termsOf("relayed", "USTEC");
  expect(typeof terms === "object" && toPriceStep(22_670.1, terms)).toBe(22_670);
});

const QUOTES = [105_733.3, 105_733.4, 105_740.1, 105_741, 105_752.6, 105_753.7, 105_760.2, 105_761.3];
const bitcoinElsewhere = (record: Partial<BrokerSymbol>) => ["a", listed({ name: "BTCUSD", ...record })] as const;

test.each<[string, readonly number[], Partial<BrokerSymbol> | null, number]>([
  ["the symbol's name, before any price is known", [], null, 105_733.35],
  ["the point of another account", [], { digits: 1, point: 0.1 }, 105_733.4],
  ["the account's own prices", QUOTES, null, 105_733.4],
  [
    "the account's own prices, although another account's are finer",
    QUOTES,
    { digits: 2, point: 0.01, trade_tick_size: 0.01 },
    105_733.4,
  ],
  ["the account's own prices, although another account's are coarser", QUOTES, { digits: 0, point: 1 }, 105_733.4],
  [
    "the symbol's name, while the price never changes",
    [105_733, 105_733, 105_733, 105_733, 105_733, 105_733, 105_733, 105_733],
    null,
    105_733.35,
  ],
])("without a record of its own, an account's decimals follow from %s", async (_, prices, elsewhere, sent) => {
  const lists = new Map([
    ["relayed", listed({ name: "BTCUSD.r" })],
    ...(elsewhere ? [bitcoinElsewhere(elsewhere)] : []),
  ]);
  SymbolListsStore.setState({ lists });
  notePrices("relayed", "BTCUSD.r", ...prices);
  const terms = await termsOf("relayed", "BTCUSD.r");
  expect(typeof terms === "object" && toPriceStep(105_733.352, terms)).toBe(sent);
});
