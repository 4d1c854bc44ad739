/*
 * Runs the recorder on fake timers against a fake socket, and checks that live and server books
 * become equal frames. The pushed books reach the shared recorder, whose one-second interval turns
 * the latest one into a frame. The tests then look at the handles, the listeners and the remaining
 * timers.
 */
import { expect, test, vi } from "vitest";
import { FakeSocket, playSockets } from "../../feeds/lines/fake-socket";
import { frameOf, parseServerBookFrame } from "./book-frame";
import { acquireFrameRecorder, FRAME_RING_SIZE } from "./frame-recorder";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * The ask lies 2 above the bid, so the mid is always `bid + 1`.
 */
const push = (bid: number) =>
  FakeSocket.last.push({
    arg: { channel: "books" },
    data: [{ bids: [[bid, 2]], asks: [[bid + 2, 1]], ts: Date.now() }],
  });

playSockets();

test("all handles of a market share one recording of the last hour", async () => {
  const [first, second] = [acquireFrameRecorder("BTCUSD"), acquireFrameRecorder("BTCUSD")];
  const seen = vi.fn();
  first.onFrame(() => {
    // This listener is added first, so `seen` gets its frames only if the recorder catches the
    // error and goes on.
    throw new Error("broken");
  });
  second.onFrame(seen);
  vi.spyOn(console, "error").mockImplementation(() => {});
  first.start();
  second.start();
  await pass(0);
  expect(FakeSocket.all).toHaveLength(1);
  FakeSocket.last.open();
  // One push more than the ring holds: the frame of bid 100 is overwritten, so the oldest left has
  // bid 101 and mid 102.
  for (let at = 0; at <= FRAME_RING_SIZE; at++) {
    push(100 + at);
    await pass(1000);
  }
  const frames = first.getFrames();
  expect(frames).toHaveLength(FRAME_RING_SIZE);
  expect(frames[0]).toMatchObject({ mid: 102, levels: [{ price: 101, volume: 2, side: "bid" }, { price: 103 }] });
  expect(frames.at(-1)?.mid).toBe(101 + FRAME_RING_SIZE);
  expect(second.getFrames()).toBe(frames);
  expect(seen).toHaveBeenCalledTimes(FRAME_RING_SIZE + 1);

  first.stop();
  // The second stop of the same handle must not count again, or the recorder would end while
  // `second` still uses it.
  first.stop();
  push(5);
  await pass(1000);
  expect(seen).toHaveBeenCalledTimes(FRAME_RING_SIZE + 2);
  second.stop();
  await pass(0);
  expect(vi.getTimerCount()).toBe(0);
  const anew = acquireFrameRecorder("BTCUSD");
  expect(anew.getFrames()).toEqual([]);
  anew.stop();
});

test("nothing is recorded while the exchange is silent", async () => {
  const recorder = acquireFrameRecorder("ETHUSD");
  const ending = new AbortController();
  recorder.start(ending.signal);
  await pass(0);
  FakeSocket.last.open();
  push(100);
  await pass(60_000);
  expect(recorder.getLatestBook()).toBeNull();
  expect(recorder.getFrames().length).toBeLessThan(50);
  FakeSocket.last.open();
  push(100);
  expect(recorder.getLatestBook()).not.toBeNull();
  ending.abort();
  await pass(0);
  expect(vi.getTimerCount()).toBe(0);
});

test("a frame contains the best 50 levels of each side, both live and from the server", () => {
  // The best bid has no volume. It still sets the mid and takes one of the 50 places, which leaves
  // 49 levels.
  const side = Array.from({ length: 60 }, (_, at) => ({ price: 100 - at, volume: at === 0 ? 0 : 1 }));
  const live = frameOf({ symbol: "BTCUSD", bids: side, asks: [], ts: 0 }, 7);
  expect(live).toMatchObject({ ts: 7, mid: 100 });
  expect(live?.levels).toHaveLength(49);
  const b = side.map(({ price, volume }) => [String(price), volume]);
  expect(parseServerBookFrame({ ts: 7, mid: "100", b, a: "none" })).toEqual(live);
  expect(parseServerBookFrame({ ts: 7, mid: 0, b })).toBeNull();
  expect(parseServerBookFrame({ ts: 7, mid: 100, b: [[1, 0]] })).toBeNull();
  expect(frameOf({ symbol: "BTCUSD", bids: [], asks: [], ts: 7 }, 7)).toBeNull();
});
