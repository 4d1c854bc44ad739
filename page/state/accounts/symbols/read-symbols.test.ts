import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installHost, later, serverOf } from "../../test-host";
import { hasCryptoCatalogue, isCryptoCatalogueComplete } from "./crypto-catalogue";
import { cancelSymbolLoad, loadSymbols } from "./symbol-lists";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test("an account without a local bridge program lists the symbols for which the server has prices", async () => {
  const connections = [{ id: "c", ticks: { EURUSD: { bid: 1, ask: 1 }, XAUUSD: { bid: 1, ask: 1 } } }];
  const symbols = async () => ({ ok: true as const, result: { symbols: [] } });
  installHost({ api: serverOf({ "/api/bridge/data": () => ({ connections }) }), bridge: { symbols } });
  expect(await loadSymbols("c")).toMatchObject({ symbols: [{ name: "EURUSD" }, { name: "XAUUSD" }], truncated: true });
  expect(await loadSymbols("other")).toEqual({ symbols: [], truncated: false, error: "no_symbols" });
});

test("a symbol without a name doesn't affect the other symbols", async () => {
  const listed = [null, { digits: 2 }, { name: "XAUUSD", description: 5, path: null, digits: 2 }];
  installHost({ bridge: { symbols: async () => ({ ok: true as const, result: { symbols: listed } }) } });
  const { symbols, error } = await loadSymbols("odd");
  expect([symbols, error]).toMatchObject([[{ name: "XAUUSD", description: "XAUUSD", path: "", digits: 2 }], null]);
  expect(symbols).toHaveLength(1);
});

test("two callers share one request to an exchange, and an answer after a cancel or timeout is ignored", async () => {
  const answers = [later<unknown>(), later<unknown>(), later<unknown>()];
  let call = 0;
  const server = serverOf({ "/api/crypto/trade/symbols": () => answers[call++]?.promise });
  installHost({ api: server });
  const catalogue = { spot: ["BTCUSDT"], futures: [] };

  const shared = [loadSymbols("crypto-okx"), loadSymbols("crypto-okx")];
  expect(server.asked).toEqual(["GET /api/crypto/trade/symbols?exchange=okx"]);
  expect(cancelSymbolLoad("crypto-okx")).toBe(true);
  for (const result of shared) expect(await result).toMatchObject({ symbols: [], error: "veraltet" });
  answers[0]?.settle(catalogue);
  await vi.advanceTimersByTimeAsync(0);
  expect(hasCryptoCatalogue("okx")).toBe(false);

  const slow = loadSymbols("crypto-okx");
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await slow).toMatchObject({ error: "no_symbols", truncated: true });
  answers[1]?.settle(catalogue);
  await vi.advanceTimersByTimeAsync(0);
  expect(isCryptoCatalogueComplete("okx")).toBe(false);

  const good = loadSymbols("crypto-okx");
  answers[2]?.settle(catalogue);
  expect(await good).toMatchObject({ symbols: [{ name: "BTCUSD" }], truncated: false, error: null });
  expect(isCryptoCatalogueComplete("okx")).toBe(true);
});
