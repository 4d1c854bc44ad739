import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import type { Deal } from "../standins/bridge/ledger";
import { type Terminal as MetaTrader, TERMINALS } from "../standins/bridge/terminals";
import type { World } from "../standins/world";
import { type LaunchOptions, NOON } from "./terminal";

const DAY = 86_400_000;
const SYMBOLS = ["XAUUSD", "EURUSD", "GBPUSD", "USDJPY", "BTCUSD", "US30", "NAS100", "DAX40", "ETHUSD", "AUDUSD"];
const SHARES = Array.from({ length: 70 }, (_, number) => `SH${String(number + 1).padStart(4, "0")}.X`);
const WATCHED = [...SYMBOLS, ...SHARES];
const LONG_NAME = "Internationale Handelsgesellschaft für Devisen und Rohstoffe, Zweigstelle";
const INDICATORS = "sma ema bb supertrend pivots vwap rsi macd atr ttm_squeeze wma dema keltner adx obv".split(" ");
const SENTENCE = "Auf den Schlusskurs gewartet, dann erst gekauft. ";

const [first, second] = TERMINALS as [MetaTrader, MetaTrader];
const more = Array.from({ length: 10 }, (_, index): MetaTrader => {
  const name = `${LONG_NAME} ${index + 1}`;
  const terms = { ...first.terms, deposit: 10_000_000 };
  return { ...first, name, path: `C:\\Program Files\\${name}\\terminal64.exe`, terms, symbols: { count: 2_000 } };
});

/** Launch options for a user who has traded all day for two years. */
export const TWO_YEARS_OF_USE: LaunchOptions = {
  now: NOON,
  terminals: [first, second, ...more],
  connected: 2 + more.length,
  storage: storageOf(NOON / 1_000),
  past: trade,
};

function storageOf(now: number): Record<string, unknown> {
  const stored = (state: object, version: number) => ({ state, version });
  const panelId = "chart-main";
  const drawings = Array.from({ length: 400 }, (_, number) => ({
    id: `drawing-${number}`,
    type: ["trendline", "fib", "rectangle", "horizontal"][number % 4],
    panelId,
    symbol: WATCHED[number % 40],
    createdAt: number,
    ...{ color: "#3b82f6", sync: true, locked: false, width: 2, lineStyle: "solid", opacity: 1 },
    points: [
      { time: now - number * 3_600 - 7_200, price: 2_600 + number },
      { time: now - number * 600, price: 2_650 + number },
    ].slice(number % 4 === 3 ? 1 : 0),
    ...(number % 4 === 1 && { fibLevels: [0, 0.236, 0.382, 0.5, 0.618, 0.786, 1], fibFill: true }),
  }));
  const alerts = Array.from({ length: 100 }, (_, number) => {
    const price = 5_000_000 + number;
    return {
      id: `alert-${number}`,
      symbol: WATCHED[number % 40],
      price,
      direction: "above",
      active: true,
      createdAt: 1,
    };
  });
  const indicators = INDICATORS.map((defId) => ({ id: defId, defId, params: {}, colors: {}, widths: {} }));
  return {
    ...KNOWS_TERMINAL,
    "brantel-drawings-v2": stored({ drawings }, 2),
    "brantel-alerts-v1": stored({ alerts }, 1),
    "brantel-favorites-v1": stored({ symbols: WATCHED }, 0),
    "brantel-indicators-v1": stored({ byPanel: { [panelId]: indicators } }, 1),
  };
}

/** Adds 150 positions, 80 pending orders, 20,000 deals, and 5,000 journal entries with a note and two pictures each. */
function trade(world: World): void {
  const { accounts } = world;
  const now = world.clock.now();
  const ids = accounts.connections().map(({ id }) => id);
  for (const id of ids) accounts.pay(id, 20_000_000);
  const done = (answer: { success: boolean; message: string }) => {
    if (!answer.success) throw new Error(answer.message);
  };
  for (let number = 0; number < 150; number++) {
    const isGold = number < 30;
    // Move the price only a little, so that the gold positions have similar entry prices.
    if (isGold) world.market.move("XAUUSD", number % 2 ? 4 : -2.5);
    done(
      accounts.trade({
        connection_id: (isGold ? ids[0] : ids[number % ids.length]) as string,
        command_id: `busy-${number}`,
        action: number % 3 ? "buy" : "sell",
        symbol: isGold ? "XAUUSD" : (SYMBOLS[number % SYMBOLS.length] as string),
        volume: 0.1 + (number % 5) / 10,
      }),
    );
  }
  const [account = ""] = ids;
  const { bid } = accounts.quote(account, "XAUUSD");
  for (let number = 0; number < 80; number++) {
    const isBuy = number % 2 === 1;
    const price = Math.round((bid + (isBuy ? -1 : 1) * (5 + number)) * 100) / 100;
    done(accounts.place(account, { symbol: "XAUUSD", type: isBuy ? "buy_limit" : "sell_limit", volume: 0.1, price }));
  }
  const deals = dealsOfTwoYears(now);
  accounts.deals = (id, days) => (id === account ? deals.filter(({ time }) => time * 1_000 >= now - days * DAY) : []);
  fillJournal(world, account);
}

function dealsOfTwoYears(now: number): Deal[] {
  const count = 20_000;
  const costs = { commission: -0.3, swap: 0, fee: 0 };
  return Array.from({ length: count }, (_, index) => {
    const isExit = (index % 2) as 0 | 1;
    const time = Math.floor((now - ((index + 1) / count) * 730 * DAY) / 1_000);
    const symbol = SYMBOLS[index % SYMBOLS.length] as string;
    const figures = { volume: 0.1, price: 2_650.12, profit: isExit ? 12.34 : 0, ...costs };
    return { ticket: 90_200_000 + count - index, time, symbol, type: isExit, entry: isExit, ...figures };
  });
}

function fillJournal(world: World, kontoId: string): void {
  const journal = world.server.journal();
  const count = 5_000;
  journal.positions = Array.from({ length: count }, (_, index) => {
    const eroeffnetMs = Math.round(world.clock.now() - ((index + 1) / (count + 1)) * 365 * DAY);
    const geschlossenMs = eroeffnetMs + 3_600_000;
    const instrument = SYMBOLS[index % SYMBOLS.length] as string;
    const positionKey = `mt5:${kontoId}:${50_100_001 + index}`;
    const entry = { kontoId, quelle: "mt5", symbol: instrument, positionKey };
    for (const [zeitMs, ereignis] of [
      [eroeffnetMs, "offen"],
      [geschlossenMs, "geschlossen"],
    ] as const)
      journal.pictures.push({
        ...entry,
        id: `${ereignis}-${index}`,
        ereignis,
        zeitMs,
        breite: 1400,
        hoehe: 780,
        png: "x",
      });
    journal.notes.push({
      ...entry,
      id: `note-${index}`,
      zeitMs: eroeffnetMs,
      notiz: SENTENCE.repeat(14),
      tags: ["geduld"],
    });
    const ergebnis = { betrag: (index % 7) * 12.5 - 30, waehrung: "USD" };
    return {
      schluessel: positionKey,
      instrument,
      richtung: "long",
      eroeffnetMs,
      geschlossenMs,
      ergebnis,
      kontoId,
      quelle: "mt5",
    };
  });
}
