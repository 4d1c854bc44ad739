import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { BrokerSymbolListsStore } from "../feeds/chart-data/broker-symbol-lists-store";
import { BrokerStore } from "../state/accounts/broker-store";
import { setCryptoCatalogue } from "../state/accounts/symbols/crypto-catalogue";
import { placeholderSymbol } from "../state/accounts/symbols/read-symbols";
import type { Connection } from "../state/types";
import { followDayOpens } from "./day-opens";
import { FigureBook } from "./figure-book";

const asked = vi.hoisted(() => vi.fn());
const askedExchange = vi.hoisted(() => vi.fn());
vi.mock("../state/prices/bar-history", () => ({ fetchHistoryPage: asked }));
vi.mock("../feeds/rest/candles", () => ({ fetchBitgetCandles: askedExchange }));

const connection = (id: string, local: boolean, platform = "mt5") =>
  ({ id, platform, label: id, broker: id, state: "connected", enabled: true, local }) satisfies Connection;

beforeEach(() => {
  const exchange = connection("crypto-bitget", false, "crypto");
  BrokerStore.getState().setConnections([connection("office", false), connection("here", true), exchange]);
  BrokerStore.getState().setActiveBrokerAuto(exchange);
  setCryptoCatalogue(["BTCUSDT"], [], "bitget");
  const list = { platform: "mt5", state: "connected", complete: true };
  BrokerSymbolListsStore.setState({
    lists: [
      {
        ...list,
        connectionId: "office",
        broker: "office",
        symbols: ["EURUSD", "JP225", "BTCUSD"].map(placeholderSymbol),
      },
      { ...list, connectionId: "here", broker: "here", symbols: [placeholderSymbol("EURUSD.m")] },
    ],
  });
});

const row = (symbol: string, connectionId: string, platform = "mt5") => ({
  symbol,
  account: { connectionId, broker: connectionId, platform, name: symbol },
  isAiOnly: false,
  isWatchedByAi: false,
});

test("for an account elsewhere, the open price comes from a local account or the active exchange", async () => {
  asked.mockResolvedValue({ bars: [{ open: 1.1 }, { open: 1.2 }] });
  askedExchange.mockResolvedValue([{ open: 94_000 }, { open: 95_000 }]);
  const book = new FigureBook();
  const stop = followDayOpens(
    ["JP225", "EURUSD", "BTCUSD"].map((symbol) => row(symbol, "office")),
    book,
  );
  await vi.waitFor(() => expect(book.of("BTCUSD").open).toEqual({ price: 95_000, from: "office" }));
  expect(book.of("EURUSD").open).toEqual({ price: 1.2, from: "office" });
  stop();
  expect(asked.mock.calls).toEqual([["here", "EURUSD.m", "D1", 0, 2]]);
});

test("the open price of a new day is loaded within two minutes, whenever the list was opened", async () => {
  vi.useFakeTimers({ now: Date.UTC(2026, 2, 4, 23, 50) });
  onTestFinished(() => void vi.useRealTimers());
  askedExchange.mockImplementation(async () => [{ open: new Date().getUTCDate() }]);
  const book = new FigureBook();
  onTestFinished(followDayOpens([row("BTCUSDT", "crypto-bitget", "crypto")], book));
  await vi.advanceTimersByTimeAsync(9 * 60_000);
  expect(book.of("BTCUSDT").open?.price).toBe(4);
  await vi.advanceTimersByTimeAsync(3 * 60_000);
  expect(book.of("BTCUSDT").open?.price).toBe(5);
  // After the computer has slept for a day, the new price is loaded within seconds.
  vi.setSystemTime(Date.now() + 24 * 3_600_000);
  await vi.advanceTimersByTimeAsync(5000);
  expect(book.of("BTCUSDT").open?.price).toBe(6);
});
