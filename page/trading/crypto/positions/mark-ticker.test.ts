import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FakeSocket, playSockets } from "../../../feeds/lines/fake-socket";
import { type MarkTick, subscribeBitgetMark } from "./mark-ticker";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const fetched = vi.fn();
let end: () => void;
let told: (MarkTick | null)[];

playSockets();

beforeEach(() => {
  fetched.mockReset().mockImplementation(async () => Response.json({}));
  vi.stubGlobal("fetch", fetched);
  told = [];
  end = subscribeBitgetMark("bitget", "BTCUSDT", (tick) => told.push(tick));
  FakeSocket.last.open();
});
afterEach(() => end());

const ticker = (markPrice: number, ts = Date.now()) => ({
  instId: "BTCUSDT",
  markPrice: String(markPrice),
  ts: String(ts),
});
const push = (markPrice: number, ts?: number, messageTs = Date.now()) =>
  FakeSocket.last.push({
    arg: { instType: "USDT-FUTURES", channel: "ticker", instId: "BTCUSDT" },
    data: [ticker(markPrice, ts)],
    ts: messageTs,
  });
const marks = () => told.map((tick) => tick?.mark ?? null);

test("real and demo accounts share one socket, and other exchanges have none", async () => {
  push(100);
  const second = vi.fn();
  const leave = subscribeBitgetMark("crypto-bitget-demo", "BTCUSDT", second);
  expect([FakeSocket.all.length, second.mock.lastCall?.[0].mark]).toEqual([1, 100]);
  leave();
  subscribeBitgetMark("okx", "BTCUSDT", second);
  expect(second).toHaveBeenLastCalledWith(null);
  expect(FakeSocket.all).toHaveLength(1);
});

test("of many prices in quick succession, only the first and the last are reported", async () => {
  for (let count = 1; count <= 10; count++) {
    push(count);
    await pass(10);
  }
  await pass(250);
  expect(marks()).toEqual([null, 1, 10]);
});

test("a price that is old, in the future, out of order or invalid is ignored", async () => {
  push(1, Date.now() - 4000);
  push(2, Date.now() + 3000);
  push(3, Date.now(), Date.now() - 4000);
  push(0);
  expect(marks()).toEqual([null]);
  push(4, Date.now() + 1500);
  await pass(300);
  push(5, Date.now());
  await pass(300);
  expect(marks()).toEqual([null, 4]);
});

test.each([-60, -8, 8, 60])(
  "prices are still reported if the computer's clock is %i s wrong, or is changed by as much",
  async (off) => {
    let ahead = off * 1000;
    const second = async (mark: number) => {
      await pass(1000);
      push(mark, Date.now() - ahead, Date.now() - ahead);
    };
    for (let mark = 1; mark <= 30; mark++) await second(mark);
    expect(marks()).toEqual([null, ...Array.from({ length: 30 }, (_, at) => at + 1)]);
    vi.setSystemTime(Date.now() + ahead);
    ahead *= 2;
    // After the computer's clock was set forward, every price looks old until the exchange has answered a request.
    fetched.mockImplementation(async () => Response.json({ requestTime: Date.now() - ahead }));
    for (let mark = 31; mark <= 60; mark++) await second(mark);
    expect(marks().slice(-10)).toEqual([51, 52, 53, 54, 55, 56, 57, 58, 59, 60]);
    push(61, Date.now() - ahead - 4000, Date.now() - ahead - 4000);
    expect(marks().at(-1)).toBe(60);
  },
);

test("an old price becomes null, and new prices are requested while the socket is silent", async () => {
  push(100);
  await pass(6100);
  expect(marks()).toEqual([null, 100, null]);
  fetched.mockImplementation(async () =>
    Response.json({ code: "00000", requestTime: Date.now(), data: [{ ...ticker(101), symbol: "BTCUSDT" }] }),
  );
  await pass(8000);
  expect(marks().at(-1)).toBe(101);
  push(102, Date.now() + 1);
  const count = fetched.mock.calls.length;
  await pass(5000);
  expect(fetched).toHaveBeenCalledTimes(count);
});

test("a socket that keeps failing is opened again without end, but more and more slowly", async () => {
  const opened: number[] = [];
  for (const wait of [500, 1000, 2000, 5000, 10_000, 30_000, 30_000]) {
    FakeSocket.last.open();
    FakeSocket.last.close();
    await pass(wait - 10);
    opened.push(FakeSocket.all.length);
    await pass(20);
  }
  expect(opened).toEqual([1, 2, 3, 4, 5, 6, 7]);
  expect(FakeSocket.all).toHaveLength(8);
});
