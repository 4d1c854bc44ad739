import { afterAll, afterEach, beforeAll, expect, it } from "vitest";
import type { WebSocket } from "ws";
import { liquidate } from "../market/tape";
import { startWorld, type World } from "../world";
import { ask, openSocket } from "../world-client";

let world: World;
const sockets: WebSocket[] = [];

beforeAll(async () => {
  world = await startWorld({ seed: 5 });
});
afterEach(() => {
  for (const socket of sockets.splice(0)) socket.terminate();
});
afterAll(() => world.stop());

/** Opens a socket and collects its messages. `until` resolves with all messages as soon as `done` returns true. */
function listen<Message>(address: string, subscription?: unknown) {
  const socket = openSocket(world, address);
  sockets.push(socket);
  const messages: Message[] = [];
  const waiting: (() => void)[] = [];
  socket.on("open", () => subscription && socket.send(JSON.stringify(subscription)));
  socket.on("message", (data) => {
    messages.push(String(data) === "pong" ? (String(data) as Message) : JSON.parse(String(data)));
    for (const check of waiting) check();
  });
  const until = (done: (messages: Message[]) => boolean) =>
    new Promise<Message[]>((resolve) => {
      const check = () => done(messages) && resolve(messages);
      waiting.push(check);
      check();
    });
  return { socket, until };
}

const MINUTE = 60_000;
const bucketStarts: Record<string, (start: Date) => boolean> = {
  "1m": (start) => start.getTime() % MINUTE === 0,
  "1min": (start) => start.getTime() % MINUTE === 0,
  "4H": (start) => start.getTime() % (240 * MINUTE) === 0,
  "1Dutc": (start) => start.getTime() % (1440 * MINUTE) === 0,
  "1Wutc": (start) => start.getUTCDay() === 1 && start.getTime() % (1440 * MINUTE) === 0,
  "1Mutc": (start) => start.getUTCDate() === 1 && start.getTime() % (1440 * MINUTE) === 0,
};

it.each([
  ["spot", "1min", ""],
  ["spot", "1Wutc", ""],
  ["mix", "1m", "&productType=USDT-FUTURES&kLineType=MARKET"],
  ["mix", "4H", "&productType=USDT-FUTURES&kLineType=MARKET"],
  ["mix", "1Mutc", "&productType=USDT-FUTURES&kLineType=MARKET"],
])("Bitget's %s candles of length %s are valid, including the last one", async (area, granularity, more) => {
  const path = `https://bitget.test/api/v2/${area}/market`;
  const { json } = await ask(world, `${path}/candles?symbol=BTCUSDT&granularity=${granularity}&limit=1000${more}`);
  const rows: number[][] = json.data.map((row: string[]) => row.map(Number));
  expect(rows.length).toBeGreaterThan(50);
  let before = 0;
  for (const [start = 0, open = 0, high = 0, low = 0, close = 0] of rows) {
    expect(start).toBeGreaterThan(before);
    expect(bucketStarts[granularity]?.(new Date(start))).toBe(true);
    expect(low).toBeLessThanOrEqual(Math.min(open, close));
    expect(high).toBeGreaterThanOrEqual(Math.max(open, close));
    before = start;
  }
  expect(before).toBeLessThanOrEqual(Date.now());

  const end = rows.at(-20)?.[0] ?? 0;
  const older = await ask(
    world,
    `${path}/history-candles?symbol=BTCUSDT&granularity=${granularity}&limit=20&endTime=${end}${more}`,
  );
  const reached = area === "mix" ? end - 90 * 1440 * MINUTE : 0;
  expect(older.json.data).toEqual(json.data.slice(-40, -20).filter(([time]: string[]) => Number(time) >= reached));
});

it("Binance's order book can be rebuilt from a snapshot and its updates, and a lost update is noticed", async () => {
  interface Diff {
    U: number;
    u: number;
    b: [string, string][];
    a: [string, string][];
  }
  const depth = "https://binance.test/api/v3/depth?symbol=BTCUSDT&limit=5000";
  const { until } = listen<Diff>("wss://binance.test/ws/btcusdt@depth@100ms");
  await until((diffs) => diffs.length > 0);
  const first = (await ask(world, depth)).json;
  await until((diffs) => (diffs.at(-1)?.u ?? 0) > first.lastUpdateId + 50);
  // Halt the market, so that the next update ends exactly at the snapshot.
  world.market.halt("BTCUSD", true);
  const last = (await ask(world, depth)).json;
  const diffs = await until((all) => (all.at(-1)?.u ?? 0) >= last.lastUpdateId);
  world.market.halt("BTCUSD", false);

  const bids = new Map<string, string>(first.bids);
  for (const [index, { U, u, b }] of diffs.entries()) {
    if (index > 0) expect(U).toBe((diffs[index - 1]?.u ?? 0) + 1);
    if (u <= first.lastUpdateId || u > last.lastUpdateId) continue;
    for (const [price, size] of b) Number(size) === 0 ? bids.delete(price) : bids.set(price, size);
  }
  expect(bids).toEqual(new Map(last.bids));
  expect(Number(last.bids[0][0])).toBeLessThan(Number(last.asks[0][0]));

  world.exchanges.binance.loseMessage();
  await until((all) => all.some(({ U }, index) => index > 0 && U > (all[index - 1]?.u ?? 0) + 1));
});

it("Bitget's ticker has current times, and all exchanges have the same price", async () => {
  interface Push {
    event?: string;
    data?: { lastPr: string; markPrice: string; ts: string }[];
    ts: number;
  }
  const arg = { instType: "USDT-FUTURES", channel: "ticker", instId: "LINKUSDT" };
  const { socket, until } = listen<Push | "pong">("wss://bitget.test/v2/ws/public", { op: "subscribe", args: [arg] });
  const received = await until((all) => all.length >= 4);
  expect(received[0]).toEqual({ event: "subscribe", arg });
  let before = 0;
  for (const push of received.slice(1) as Push[]) {
    const ts = Number(push.data?.[0]?.ts);
    expect(ts).toBeGreaterThan(before);
    expect(Math.abs(Date.now() - ts)).toBeLessThan(2000);
    expect(Math.abs(Date.now() - push.ts)).toBeLessThan(2000);
    before = ts;
  }
  socket.send("ping");
  await until((all) => all.includes("pong"));

  world.market.halt("LINKUSD", true);
  const price = world.market.quote("LINKUSD")?.last;
  const kline = await ask(world, "https://binance.test/api/v3/klines?symbol=LINKUSDT&interval=1m&limit=1");
  const spot = await ask(world, "https://bitget.test/api/v2/spot/market/tickers?symbol=LINKUSDT");
  expect([Number(kline.json[0][4]), Number(spot.json.data[0].lastPr)]).toEqual([price, price]);
});

it("the pages of past trades have no gaps and add up to the candle's volume", async () => {
  const fills = "https://bitget.test/api/v2/spot/market/fills-history?symbol=ETHUSDT&limit=500";
  const minute = Math.floor(Date.now() / MINUTE) * MINUTE - MINUTE;
  const trades: { tradeId: string; size: string; ts: string }[] = [];
  while (trades.length === 0 || Number(trades.at(-1)?.ts) >= minute) {
    const before = trades.at(-1)?.tradeId;
    trades.push(...(await ask(world, before ? `${fills}&idLessThan=${before}` : fills)).json.data);
  }
  const inside = trades.filter(({ ts }) => Number(ts) >= minute && Number(ts) < minute + MINUTE);
  const volume = inside.reduce((sum, { size }) => sum + Number(size), 0);
  const [candle] = (
    await ask(world, `https://binance.test/api/v3/klines?symbol=ETHUSDT&interval=1m&limit=1&startTime=${minute}`)
  ).json;
  expect(candle[0]).toBe(minute);
  expect(volume).toBeCloseTo(Number(candle[5]), 4);
});

it("OKX gives the sizes of swaps in contracts", async () => {
  const instruments = (await ask(world, "https://okx.test/api/v5/public/instruments?instType=SWAP")).json.data;
  expect(instruments).toContainEqual(expect.objectContaining({ instId: "BTC-USDT-SWAP", ctVal: "0.01" }));
  expect(instruments).toContainEqual(expect.objectContaining({ instId: "ETH-USDT-SWAP", ctVal: "0.1" }));
  world.market.halt("BTCUSD", true);
  const book = async (instId: string) => {
    const { json } = await ask(world, `https://okx.test/api/v5/market/books?instId=${instId}&sz=400&source=0`);
    return Number(json.data[0].bids[0][1]);
  };
  expect((await book("BTC-USDT-SWAP")) * 0.01).toBeCloseTo(await book("BTC-USDT"), 4);
  world.market.halt("BTCUSD", false);
});

it("a large order stays in the order book until a test removes it, and OKX reports liquidations", async () => {
  const { market } = world;
  const price = Math.round((market.quote("ETHUSD")?.last ?? 0) * 0.99);
  const size = 50_000;
  const from = market.nowOf("ETHUSD");
  market.wallsOf("ETHUSD").place({ side: "bid", price, size, from, until: from + 10 * MINUTE, end: "pulled" });
  const largestBid = async () => {
    const { bids } = (await ask(world, "https://binance.test/api/v3/depth?symbol=ETHUSDT&limit=5000")).json;
    return Math.max(...bids.map(([, quantity]: string[]) => Number(quantity)));
  };
  expect(await largestBid()).toBeGreaterThan(size);
  market.wallsOf("ETHUSD").pull(market.nowOf("ETHUSD"));
  expect(await largestBid()).toBeLessThan(size);

  interface Push {
    data?: { instId: string; details: { side: string; sz: string }[] }[];
  }
  const arg = { channel: "liquidation-orders", instType: "SWAP" };
  const { until } = listen<Push>("wss://okx.test/ws/v5/public", { op: "subscribe", args: [arg] });
  await until((all) => all.length > 0);
  liquidate(market, "ETHUSD", { side: "long", size: 77, count: 30 });
  const burst = (all: Push[]) =>
    all
      .flatMap(({ data }) => data ?? [])
      .flatMap(({ instId, details }) => (instId === "ETH-USDT-SWAP" ? details : []))
      .filter(({ side, sz }) => side === "sell" && sz === "770");
  expect(burst(await until((all) => burst(all).length >= 30))).toHaveLength(30);
});

it("tests can make the exchanges fail", async () => {
  const { bitget, okx } = world.exchanges;
  const candles = "https://bitget.test/api/v2/spot/market/candles?symbol=BTCUSDT&granularity=1h&limit=10";
  bitget.fail("/api/v2/spot/market/candles", { status: 429, headers: { "Retry-After": "120" }, times: 1 });
  const refused = await ask(world, candles);
  expect(refused.status).toBe(429);
  expect(refused.headers).toMatchObject({ "retry-after": "120" });

  bitget.data.badCandle = true;
  const rows: string[][] = (await ask(world, candles)).json.data;
  expect(rows.filter(([, , high, , close]) => Number(high) < Number(close))).toHaveLength(1);
  bitget.data.badCandle = false;

  okx.sockets.refuse = true;
  await expect(ask(world, "https://okx.test/api/v5/public/instruments?instType=SWAP")).rejects.toThrow();
  okx.sockets.refuse = false;
  okx.sockets.closeAtOnce = true;
  const { socket } = listen("wss://okx.test/ws/v5/public");
  await new Promise((resolve) => socket.on("close", resolve));
  okx.sockets.closeAtOnce = false;
});
