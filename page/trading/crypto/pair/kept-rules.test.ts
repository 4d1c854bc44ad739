import { beforeEach, expect, test, vi } from "vitest";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { installHost, serverOf } from "../../../state/test-host";

const RULE = { pricePrecision: 1, quantityPrecision: 3, minTradeAmount: 0.005, minTradeUsdt: 5, sizeStep: 0.005 };
const LONG = { symbol: "BTCUSDT", holdSide: "long", available: 0.145 } as CryptoPosition;

/** The exchange's answer, or null while the exchange can't answer. */
let told: object | null;
beforeEach(() => {
  told = null;
  const meta = ({ url }: { url: string }) => {
    if (!told) throw 503;
    const { searchParams } = new URL(url);
    const [market, symbol] = [searchParams.get("market"), searchParams.get("symbol")];
    return { market, symbol, exchange: "bitget", ...told };
  };
  installHost({ api: serverOf({ "/api/crypto/trade/meta": meta }) });
});

/** Loads the modules again, as a new start of the program does. */
async function nextPage() {
  vi.resetModules();
  const { ruleOf } = await import("./kept-rules");
  const { readMeta } = await import("./pair-facts");
  return { ruleOf, read: (pair: string, market: "spot" | "futures") => readMeta("bitget", pair, market) };
}

test("a pair's rules survive a restart, and reading another pair doesn't replace them", async () => {
  const first = await nextPage();
  told = { rule: { ...RULE, online: true } };
  await first.read("BTCUSDT", "futures");
  await first.read("SOLUSDT", "spot");
  expect(first.ruleOf("bitget", "BTCUSDT", "futures")?.online).toBe(true);

  const second = await nextPage();
  await second.read("ETHUSDT", "futures");
  const third = await nextPage();
  const known = (pair: string, market: "spot" | "futures") => third.ruleOf("bitget", pair, market);
  expect([known("BTCUSDT", "futures"), known("SOLUSDT", "spot")]).toEqual([RULE, RULE]);
  expect(known("BTCUSDT", "spot")).toBe(null);

  const { closingOrder } = await import("../acts/closing-order");
  const half = closingOrder(LONG, LONG.available / 2, known("BTCUSDT", "futures"));
  expect(half).toMatchObject({ ok: true, body: { size: "0.07" } });
});

test("trading of a delisted pair stays suspended until the exchange says otherwise, even while it can't be reached", async () => {
  const { read, ruleOf } = await nextPage();
  const isOnline = () => ruleOf("bitget", "BTCUSDT", "futures")?.online;
  told = { rule: { ...RULE, online: true } };
  await read("BTCUSDT", "futures");
  told = { ok: false, error: "unknown_symbol" };
  await expect(read("BTCUSDT", "futures")).rejects.toBeTruthy();
  expect([isOnline(), ruleOf("bitget", "BTCUSDT", "futures")]).toEqual([false, { ...RULE, online: false }]);
  told = null;
  await expect(read("BTCUSDT", "futures")).rejects.toBeTruthy();
  expect(isOnline()).toBe(false);
});
