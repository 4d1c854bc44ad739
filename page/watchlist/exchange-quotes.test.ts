import { expect, test, vi } from "vitest";
import { InstantNetwork } from "../../standins/exchanges/instant-network";
import { fetchPairQuote } from "../feeds/rest/quotes";
import { setCryptoCatalogue } from "../state/accounts/symbols/crypto-catalogue";
import { followExchangeQuotes } from "./exchange-quotes";

test("while a long watchlist loads its prices, the trade panel gets its price, too", async () => {
  vi.useFakeTimers();
  const { globals, market, clock } = new InstantNetwork();
  vi.stubGlobal("fetch", globals.fetch);
  const symbols = market.instruments.filter(({ kind }) => kind === "crypto").map(({ name }) => name);
  const pairs = symbols.map((symbol) => `${symbol}T`);
  setCryptoCatalogue(pairs, pairs, "bitget");
  const priced = new Set<string>();
  const end = followExchangeQuotes(symbols, (quotes) => {
    for (const { symbol, source } of quotes) if (source === "bitget") priced.add(symbol);
  });
  for (let second = 0; second < 6; second++) {
    expect(await fetchPairQuote("BTCUSDT", "spot")).not.toBeNull();
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(priced.size).toBe(symbols.length);
  end();
  clock.end();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
