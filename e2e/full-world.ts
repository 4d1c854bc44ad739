import type { PastTrade } from "../standins/bridge/account";
import { createClock } from "../standins/clock";
import { createMarket } from "../standins/market";
import type { World } from "../standins/world";

const DAY = 86_400_000;
const MINUTE = 60_000;
const TRADES = 10_000;
const NOTES = 5_000;
/** The symbols that the user trades and draws on. NAS100 isn't one of them, because tests need an index without trades. */
const TRADED = ["XAUUSD", "EURUSD", "BTCUSD", "US30", "USOIL", "GBPUSD", "USDJPY", "DAX40", "ETHUSD", "AUDUSD"];
/** Symbols that aren't in the watchlist, so that tests can add them. */
const UNWATCHED = ["NATGAS", "UKOIL", "GBPJPY"];
const SENTENCE = "Auf den Ausbruch gewartet, dann erst gekauft. ";

interface Year {
  /** The page's stored data. */
  storage: Record<string, unknown>;
  trades: readonly PastTrade[];
}

const years = new Map<string, Year>();

/**
 * Returns what a user has after trading all day for a year. The result is kept for the next tests, because the prices of
 * a year take long to calculate.
 */
export function yearBefore(now: number, alwaysOpen: boolean): Year {
  const key = `${now} ${alwaysOpen}`;
  const known = years.get(key);
  if (known) return known;
  const market = createMarket({ seed: 1, clock: createClock(now), alwaysOpen });
  const quote = (symbol: string, at: number) => market.quote(symbol, at) ?? { bid: 0, ask: 0 };
  const tradedAt = (index: number) => TRADED[index % TRADED.length] as string;

  const trades = Array.from({ length: TRADES }, (_, index): PastTrade => {
    const symbol = tradedAt(index);
    const openedAt = now - (TRADES - index) * ((365 * DAY) / TRADES);
    const closedAt = openedAt + (10 + (index % 5) * 10) * MINUTE;
    const [opened, closed] = [quote(symbol, openedAt), quote(symbol, closedAt)];
    const trade = { symbol, volume: (1 + (index % 3)) / 10, openedAt, closedAt };
    return index % 7 < 4
      ? { ...trade, type: "buy", openPrice: opened.ask, closePrice: closed.bid }
      : { ...trade, type: "sell", openPrice: opened.bid, closePrice: closed.ask };
  });

  const drawings = Array.from({ length: 100 }, (_, index) => {
    const symbol = tradedAt(index);
    const type = ["trendline", "fib", "rectangle", "horizontal"][Math.floor(index / TRADED.length) % 4];
    const points = [3, 2].map((days) => {
      const at = now - (index * 3 + days) * DAY;
      return { time: Math.floor(at / 1_000), price: quote(symbol, at).bid };
    });
    return {
      id: `drawing-${index}`,
      type,
      panelId: "chart-main",
      symbol,
      createdAt: now - (index * 3 + 2) * DAY,
      ...{ color: "#3b82f6", sync: true, locked: false, width: 2, lineStyle: "solid", opacity: 1 },
      points: type === "horizontal" ? points.slice(1) : points,
      ...(type === "fib" && { fibLevels: [0, 0.236, 0.382, 0.5, 0.618, 0.786, 1], fibFill: true }),
    };
  });
  const alerts = Array.from({ length: 60 }, (_, index) => {
    const symbol = tradedAt(index);
    const isAbove = index % 4 < 2;
    const price = quote(symbol, now).bid * (1 + (isAbove ? 1 : -1) * (0.05 + index / 1_000));
    const direction = isAbove ? "above" : "below";
    return { id: `alert-${index}`, symbol, price, direction, active: true, createdAt: now - index * 5 * DAY };
  });
  const names = market.instruments.map(({ name }) => name).filter((name) => !UNWATCHED.includes(name));
  const year = {
    trades,
    storage: {
      "brantel-drawings-v2": { state: { drawings }, version: 2 },
      "brantel-alerts-v1": { state: { alerts }, version: 1 },
      "brantel-favorites-v1": { state: { symbols: [...new Set([...TRADED, ...names])].slice(0, 80) }, version: 0 },
      "brantel-saved-layouts-v1": { state: { layouts: Array.from({ length: 30 }, layoutOf) }, version: 0 },
    },
  };
  years.set(key, year);
  return year;
}

/** Returns a saved layout with eight charts side by side. */
function layoutOf(_: unknown, number: number) {
  const charts = TRADED.slice(0, 8).map((symbol, at) => ({ id: `chart-${at + 2}`, symbol }));
  const leaves = charts.map(({ id }) => ({ type: "leaf", data: { id, views: [id], activeView: id }, size: 240 }));
  const panels = charts.map(({ id, symbol }) => {
    return [id, { id, contentComponent: "chart", title: "Chart", params: { symbol, timeframe: "M15" } }];
  });
  return {
    id: `layout-${number}`,
    name: `Anordnung ${number + 1}`,
    createdAt: number,
    includesSymbols: true,
    symbolSnapshot: { groupSymbols: { blue: "XAUUSD" }, groupTimeframes: { blue: "M15" }, panelGroups: {} },
    dockModel: {
      grid: { root: { type: "branch", data: leaves, size: 900 }, width: 1920, height: 900, orientation: "HORIZONTAL" },
      panels: Object.fromEntries(panels),
      activeGroup: "chart-2",
    },
  };
}

/** Adds the year's trades to the first MetaTrader account, and what the server has stored meanwhile. */
export function fillWorld(world: World, trades: Year["trades"], storage: Record<string, unknown>): void {
  const { accounts, server } = world;
  const { demo } = server.users;
  const stored = (key: string) => (storage[key] as { state?: Record<string, unknown[]> } | undefined)?.state;
  demo.alerts = stored("brantel-alerts-v1")?.alerts ?? null;
  for (const [name, config] of [
    ["__drawings", stored("brantel-drawings-v2")?.drawings],
    ["__favorites", stored("brantel-favorites-v1")?.symbols],
  ] as const)
    if (config) demo.workspaces.push({ name, config, isDefault: false });

  const [account] = accounts.connections();
  if (!account) return;
  const { id: kontoId, platform: quelle } = account;
  accounts.addPastTrades(kontoId, trades);
  const deals = accounts.deals(kontoId, 366);
  const journal = server.journal();
  journal.deals.set(kontoId, new Map(deals.map((deal) => [deal.ticket, deal])));
  const openings = deals.filter(({ type, entry }) => type !== 2 && entry === 0).slice(-NOTES);
  for (const { ticket, time, symbol } of openings) {
    const entry = { kontoId, quelle, symbol, zeitMs: time * 1_000, positionKey: `${quelle}:${kontoId}:${ticket}` };
    journal.notes.push({ ...entry, id: `note-${ticket}`, notiz: SENTENCE.repeat(14), tags: ["plan"] });
    journal.pictures.push({ ...entry, id: `picture-${ticket}`, ereignis: "offen", png: "x", breite: 1400, hoehe: 780 });
  }
}
