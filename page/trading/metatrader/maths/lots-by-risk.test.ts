import { afterEach, expect, test } from "vitest";
import { instrumentOf } from "../../../state/accounts/symbols/instrument";
import { placeholderSymbol } from "../../../state/accounts/symbols/read-symbols";
import { SymbolListsStore } from "../../../state/accounts/symbols/symbol-lists";
import { symbolTerms } from "../../../state/accounts/symbols/symbol-records";
import type { BrokerSymbol } from "../../../state/types";
import { createOrderPrices } from "../ticket/order-prices";
import { TICKET_START } from "../ticket/ticket-forms";
import { priceMoveValue } from "./price-move-value";
import { sizeByRisk } from "./risk-lot";

type KnownSymbol = readonly [name: string, price: number, perLot: number];

/** Each symbol's price, and what a price move of 1.0 is worth for one lot of the broker with the largest lots. */
const LARGEST_LOTS: readonly KnownSymbol[] = [
  ["EURUSD", 1.1, 100_000],
  ["USDJPY.m", 150, 100_000],
  ["XAUUSD", 2400, 100],
  ["GOLDm", 2400, 100],
  ["XAGUSD", 31, 5000],
  ["USOIL", 71, 1000],
  ["CRUDE", 71, 1000],
  ["XBRUSD", 75, 1000],
  ["HEATOIL", 2.4, 42_000],
  ["NATGAS", 3.1, 30_000],
  ["DAX40", 19_900, 50],
  ["US30", 44_200, 25],
  ["USTEC", 21_400, 20],
  ["JP225", 38_900, 1000],
  ["BTCUSD", 95_400, 10],
  ["ETHUSD.r", 3400, 100],
  ["XRPUSD", 2.3, 10_000],
  ["DOGEUSD", 0.32, 100_000],
  ["AAPL", 230, 100],
];
afterEach(() => SymbolListsStore.setState({ lists: new Map() }));

const listed = (symbol: BrokerSymbol) => ({ symbols: [symbol], truncated: false, error: null });

/** Returns the largest loss of a purchase that should lose `risk` at its stop. Null if the user must type the lots. */
function lossOf(symbol: KnownSymbol, risk: number, own: Partial<BrokerSymbol>, lender: number | undefined) {
  const [name, price, perLot] = symbol;
  const named = placeholderSymbol(name);
  const lent = { ...named, volume_min: lender, volume_step: lender } as BrokerSymbol;
  SymbolListsStore.setState({ lists: new Map(lender ? [["another", listed(lent)]] : []) });
  const record = { ...named, ...own };
  const { lot } = instrumentOf(name);
  const sized = sizeByRisk("long", {
    form: { ...TICKET_START, riskUnit: "currency", riskAmount: String(risk), longSl: price * 0.996 },
    prices: {
      ...createOrderPrices({ bid: price, ask: price }).getState(),
      moveValue: priceMoveValue({ record, shown: null, contract: lot && { lot, rate: 1, price, margin: null } }),
    },
    terms: symbolTerms(record, name, "own"),
  });
  return sized.adjust === "noMoveValue" ? null : (sized.lot ?? 0) * perLot * (price - (sized.slPrice ?? 0));
}

test.each(LARGEST_LOTS)(
  "no order in %s risks more than the user wanted, whatever is known about the symbol",
  (...symbol) => {
    const [, price, perLot] = symbol;
    const told = { trade_tick_size: 0.01, trade_tick_value: perLot * 0.01 };
    // 0.004 is less than any broker's smallest lot. An order may be raised to the smallest lot only if the account
    // itself has reported that lot.
    for (const lots of [0.37, 0.004])
      for (const lender of [undefined, 0.01, 0.1, 1])
        for (const own of [{}, told]) {
          const risk = lots * perLot * price * 0.004;
          expect(lossOf(symbol, risk, own, lender) ?? 0).toBeLessThanOrEqual(risk * 1.0001);
        }
  },
);
