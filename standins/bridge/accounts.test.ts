import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MtTradeCommand } from "../../src/page-api/types";
import { createClock } from "../clock";
import { createMarket } from "../market";
import type { Clock, Market } from "../types";
import { createMtAccounts, type MtAccounts } from "./accounts";

const ID = "mt5-1";
const MT4 = "mt4-3";
const NETTING = "mt5-4";
let clock: Clock;
let market: Market;
let accounts: MtAccounts;
let nextCommand = 1;

const trade = (command: Partial<MtTradeCommand>) =>
  accounts.trade({
    connection_id: ID,
    action: "buy",
    symbol: "EURUSD",
    volume: 0.1,
    command_id: `c${nextCommand++}`,
    ...command,
  });
const tick = () => vi.advanceTimersByTime(1_000);

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2025, 2, 12, 10) });
  clock = createClock();
  market = createMarket({ seed: 1, clock });
  accounts = createMtAccounts({ market, clock });
});
afterEach(() => void vi.useRealTimers());

test("a position's profit follows the price, and each partial close adds a deal", () => {
  const before = accounts.figures(ID).balance;
  const { ticket } = trade({ volume: 0.3 });
  market.move("EURUSD", 0.01);
  const [position] = accounts.positions(ID);
  expect(position).toMatchObject({ ticket, symbol: "EURUSD", type: "buy", volume: 0.3, sl: null });
  expect(Number(position?.profit)).toBeGreaterThan(250);

  expect(trade({ action: "close", ticket, volume: 0.1 }).success).toBe(true);
  expect(accounts.positions(ID)).toMatchObject([{ ticket, volume: 0.2 }]);
  expect(trade({ action: "close", ticket, volume: undefined }).success).toBe(true);
  expect(accounts.positions(ID)).toEqual([]);

  const deals = accounts.deals(ID, 1).slice(-3);
  expect(deals.map(({ entry, type, volume }) => [entry, type, volume])).toEqual([
    [0, 0, 0.3],
    [1, 1, 0.1],
    [1, 1, 0.2],
  ]);
  const gain = deals.reduce((sum, deal) => sum + deal.profit, 0);
  const figures = accounts.figures(ID);
  expect(figures.balance).toBeCloseTo(before + gain, 2);
  expect(figures).toMatchObject({ equity: figures.balance, margin: 0, profit: 0 });
});

test("stops and pending orders are executed when the price reaches them", () => {
  const { bid } = accounts.quote(ID, "EURUSD");
  trade({ sl: bid - 0.01 });
  trade({ action: "sell", tp: bid - 0.02 });
  accounts.place(ID, { symbol: "EURUSD", type: "buy_limit", volume: 0.5, price: bid - 0.03 });
  tick();
  expect(accounts.positions(ID)).toHaveLength(2);
  market.move("EURUSD", -0.012);
  tick();
  expect(accounts.positions(ID)).toMatchObject([{ type: "sell" }]);
  market.move("EURUSD", -0.012);
  tick();
  expect(accounts.positions(ID)).toEqual([]);
  market.move("EURUSD", -0.012);
  tick();
  expect(accounts.positions(ID)).toMatchObject([{ type: "buy", volume: 0.5 }]);
});

test("the broker closes positions that the margin no longer covers", () => {
  trade({ volume: 5 });
  market.move("EURUSD", -0.03);
  tick();
  expect(accounts.positions(ID)).toEqual([]);
});

test("a rejected order returns MetaTrader's error code", () => {
  const { bid } = accounts.quote(ID, "EURUSD");
  expect(trade({ volume: 0.123 }).error).toBe("retcode_10014");
  expect(trade({ volume: 101 }).error).toBe("retcode_10014");
  expect(trade({ sl: bid + 0.001 }).error).toBe("retcode_10016");
  expect(trade({ volume: 100 }).error).toBe("retcode_10019");
  expect(trade({ symbol: "NOTHING" }).error).toBe("retcode_10021");
  expect(trade({ action: "close", ticket: "1" }).error).toBe("retcode_10013");
  market.halt("EURUSD", true);
  expect(trade({}).error).toBe("retcode_10018");
  expect(accounts.positions(ID)).toEqual([]);
});

test("the pages of the price history have no gaps and use the broker's time", () => {
  const whole = accounts.history(ID, "EURUSD", "M5", 900, 0);
  const pages = [0, 300, 600].map((position) => accounts.history(ID, "EURUSD", "M5", 300, position));
  expect(pages.reverse().flat()).toEqual(whole);
  expect(whole.at(-1)?.[0]).toBe(Date.UTC(2025, 2, 12, 13) / 1_000);
});

test("the server lists this computer's accounts only while its bridge is connected, and the others always", () => {
  const ids = (local: boolean) => accounts.serverConnections({ local }).map(({ connectionId }) => connectionId);
  expect(ids(false)).toEqual(["mt5-remote"]);
  expect(ids(true)).toEqual([ID, "mt5-remote"]);
  const [remote] = accounts.serverConnections({ local: false });
  expect(remote).toMatchObject({ status: "connected", kursfrischeServer: { zustand: "frisch" } });
  expect(remote?.positions).toHaveLength(2);
  expect(remote?.orders).toHaveLength(2);
});

test("a MetaTrader program keeps its account when it is connected again", () => {
  const [, terminal] = accounts.scan().mt5;
  accounts.connect("mt5", terminal?.exe_path ?? "", "Zweites Konto");
  tick();
  const id = accounts.connections()[1]?.id ?? "";
  expect(accounts.symbols(id)).toHaveLength(9_000);
  trade({ connection_id: id });
  accounts.setState(id, "stopped");
  expect(() => trade({ connection_id: id })).toThrow("not_connected");
  accounts.remove(id);
  expect(() => trade({ connection_id: id })).toThrow("connection not found");
  accounts.connect("mt5", terminal?.exe_path ?? "", "Wieder da");
  tick();
  expect(accounts.positions(accounts.connections()[1]?.id ?? "")).toHaveLength(1);
});

test.each([
  ["an equal order makes the position larger, at the average price", "buy", 0.1, [{ type: "buy", volume: 0.4 }], 0],
  ["a smaller opposite order closes a part", "sell", 0.1, [{ type: "buy", volume: 0.2 }], 1],
  ["an opposite order of the same size closes the position", "sell", 0.3, [], 1],
  ["a larger opposite order opens the opposite position", "sell", 0.5, [{ type: "sell", volume: 0.2 }], 2],
] as const)("on a netting account, %s", (_, action, volume, left, entry) => {
  accounts = createMtAccounts({ market, clock, connected: 4 });
  const { balance } = accounts.figures(NETTING);
  const { ticket } = trade({ connection_id: NETTING, volume: 0.3 });
  market.move("EURUSD", 0.01);
  const order = trade({ connection_id: NETTING, action, volume });
  const held = accounts.positions(NETTING);
  expect(held).toMatchObject(left.map((each) => ({ ...each, ticket: entry === 2 ? order.ticket : ticket })));
  const deal = accounts.deals(NETTING, 1).at(-1);
  expect(deal).toMatchObject({ entry, volume, type: action === "buy" ? 0 : 1 });
  // Each lot that was bought before the price rose has gained about 1000 dollars, apart from the spread and the costs.
  const gained = accounts.figures(NETTING).equity - balance;
  expect(gained).toBeGreaterThan(280);
  expect(gained).toBeLessThan(300);
});

test("on MetaTrader 4, the rest of a position gets a new ticket, and the history has closed orders", () => {
  accounts = createMtAccounts({ market, clock, connected: 4 });
  const position = trade({ connection_id: MT4, symbol: "EURUSD.m", volume: 0.3 });
  const close = (ticket: unknown, volume?: number) =>
    trade({ connection_id: MT4, action: "close", ticket: String(ticket), volume });
  expect(close(position.ticket, 0.1).success).toBe(true);
  expect(close(position.ticket)).toMatchObject({ success: false, error: "retcode_4108" });
  const [rest] = accounts.positions(MT4);
  expect(rest).toMatchObject({ volume: 0.2 });
  expect(close(rest?.ticket).success).toBe(true);
  expect(accounts.positions(MT4)).toEqual([]);
  const brokerTime = Date.UTC(2025, 2, 12, 13) / 1_000;
  expect(accounts.deals(MT4, 1).filter(({ time }) => time >= brokerTime)).toMatchObject([
    { type: 0, entry: 1, volume: 0.1 },
    { type: 0, entry: 1, volume: 0.2 },
  ]);
});
