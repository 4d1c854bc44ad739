import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setWindowSeen } from "../../ui/window-sight";
import { type AggregateBook, followAggregateBook } from "./follow-aggregate-book";

/** The server's answers to requests for the live book, and for the recorded books of a symbol. */
let answers: { live: () => object; bands: (symbol: string) => object };
let asked: string[];
let books: AggregateBook[];
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const good = (data: object) => ({ status: 200, ok: true, data });
const failed = (status: number) => ({ status, ok: false, data: {} });
const GATEWAY_PAGE = { status: 502, ok: false, data: null, text: "<html><title>502 Bad Gateway</title></html>" };
const book = (ts: number) => ({
  ts,
  mid: 10,
  b: [
    ["9", "1"],
    ["9", "2"],
    ["0", "5"],
  ],
  a: [[11, 1]],
});

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 5, 12) });
  asked = [];
  books = [];
  const fetch = async ({ url }: { url: string }) => {
    const { pathname, searchParams } = new URL(url);
    const symbol = searchParams.get("symbol") ?? "";
    const isLive = pathname.endsWith("gesamtbuch");
    asked.push(isLive ? `live ${symbol}` : symbol);
    return isLive ? answers.live() : answers.bands(symbol);
  };
  vi.stubGlobal("terminal", { api: { fetch } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("while the live book fails, the last recorded book is used, under the name that the server knows", async () => {
  const frames = [book(1), book(2)];
  answers = {
    live: () => GATEWAY_PAGE,
    bands: (symbol) => (symbol === "BTCUSD" ? failed(400) : good({ ok: true, frames })),
  };
  const stop = followAggregateBook("BTCUSD.m", (next) => books.push(next));
  await pass(19_000);
  expect(asked).toEqual(["live BTCUSD", "BTCUSD", "BTCUSDT"]);
  expect(books).toEqual([{ maps: expect.anything(), ts: 2, mid: 10, maxAgeMs: 240_000 }]);
  expect([...(books[0]?.maps.bids ?? [])]).toEqual([[9, 3]]);

  answers.live = () => good({ ok: true, ...book(3) });
  await pass(120_000);
  expect(books.at(-1)).toMatchObject({ ts: 3, maxAgeMs: 15_000 });
  const received = books.length;
  stop();
  await pass(10_000);
  expect(books).toHaveLength(received);
});

test("the book isn't requested while the terminal is in the tray", async () => {
  answers = { live: () => good({ ok: true, ...book(1) }), bands: () => failed(500) };
  const stop = followAggregateBook("BTCUSD", (next) => books.push(next));
  await pass(0);
  setWindowSeen(false);
  await pass(3_600_000);
  expect(asked.length).toBeLessThan(3);
  setWindowSeen(true);
  await pass(0);
  expect(books).toHaveLength(2);
  stop();
});

test("a 403 response ends the requests, a lost connection doesn't", async () => {
  answers = { live: () => failed(0), bands: () => failed(500) };
  followAggregateBook("BTCUSD", (next) => books.push(next));
  await pass(5000);
  expect(asked).toEqual(["live BTCUSD", "live BTCUSD", "live BTCUSD"]);
  answers.live = () => failed(403);
  await pass(60_000);
  expect(asked).toHaveLength(4);
});
