import { expect, test, vi } from "vitest";
import { InstantNetwork } from "../../../standins/exchanges/instant-network";
import { setCryptoCatalogue } from "../../state/accounts/symbols/crypto-catalogue";
import { followQuotes } from "./follow-quotes";
import { fetchPairQuote } from "./quotes";

test("a watchlist and alerts for many coins get all prices, and leave the exchange time for the trade panel", async () => {
  vi.useFakeTimers();
  const { globals, market, clock } = new InstantNetwork();
  const statuses = new Set<number>();
  vi.stubGlobal("fetch", async (...request: Parameters<typeof globals.fetch>) => {
    const answer = (await globals.fetch(...request)) as Response;
    statuses.add(answer.status);
    return answer;
  });
  const symbols = market.instruments.filter(({ kind }) => kind === "crypto").map(({ name }) => name);
  const pairs = symbols.map((symbol) => `${symbol}T`);
  setCryptoCatalogue(pairs, pairs, "bitget");
  const prices = { watchlist: new Set<string>(), alerts: new Set<string>() };
  let watched = 0;
  const follow = (reader: keyof typeof prices, everyMs: number) =>
    followQuotes(symbols, { everyMs }, (quotes) => {
      for (const { symbol, source } of quotes) if (source === "bitget") prices[reader].add(symbol);
      if (reader === "watchlist") watched += quotes.length;
    });
  const ends = [follow("watchlist", 2500), follow("alerts", 10_000)];
  for (let second = 0; second < 20; second++) {
    expect(await fetchPairQuote("BTCUSDT", "spot")).not.toBeNull();
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(symbols.length).toBeGreaterThan(20);
  expect(statuses).toEqual(new Set([200]));
  expect([prices.watchlist.size, prices.alerts.size]).toEqual([symbols.length, symbols.length]);
  // The watchlist shows a new price of each coin every few seconds, however many coins there are.
  expect(watched / symbols.length).toBeGreaterThan(6);
  for (const end of ends) end();
  clock.end();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
