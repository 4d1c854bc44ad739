import { act, render } from "@testing-library/react";
import { createElement } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PositionsStreamEvent } from "../../../../src/page-api/types";
import type { CryptoPositionsReply } from "../../../state/server/crypto-types";
import { installHost, later, pushChannel, serverOf } from "../../../state/test-host";
import { PositionsStatusHint } from "./PositionsStatusHint";
import {
  refreshCryptoPositions,
  subscribeCryptoPositions,
  subscribePositionsFeedStatus,
  watchPositionValues,
} from "./positions-feed";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const stream = pushChannel<PositionsStreamEvent>();
const stop = vi.fn(async () => true);
let answer: () => unknown;
let server: ReturnType<typeof serverOf>;
let ends: (() => void)[];
/** Each test uses another exchange, because a request that is still running would be shared. */
let exchange = "exchange";

beforeEach(() => {
  vi.useFakeTimers();
  ends = [];
  exchange += "-x";
  answer = () => ({ ok: true, futures: { positions: [] } });
  server = serverOf({ "/api/crypto/trade/positions": () => answer() });
  installHost({ api: server, cryptoStrom: { start: async () => true, stop, onEreignis: stream.on } });
});
afterEach(() => {
  for (const end of ends) end();
  vi.useRealTimers();
});

function follow(name = exchange) {
  const replies: (CryptoPositionsReply | null)[] = [];
  const states: string[] = [];
  const own = [
    subscribeCryptoPositions((reply) => replies.push(reply), name),
    subscribePositionsFeedStatus(({ state }) => states.push(state), name),
  ];
  ends.push(...own);
  const leave = () => {
    for (const end of own) end();
  };
  return { replies, states, leave };
}
const refuse = (status: number) => () => {
  throw status;
};

test("all views of an exchange share one request, and a new view gets the positions at once", async () => {
  const first = follow(exchange.toUpperCase());
  await pass(0);
  const second = follow(`${exchange} `);
  expect([first.replies.length, second.replies.length, server.asked.length]).toEqual([1, 1, 1]);
  await pass(3000);
  expect(server.asked).toHaveLength(2);
});

test("an exchange without positions gives null, and after a failure the last positions stay and become stale", async () => {
  const { replies, states } = follow();
  await pass(0);
  answer = refuse(500);
  await pass(3000);
  expect([replies.length, states]).toEqual([1, ["loading", "live", "stale"]]);
  answer = refuse(409);
  await pass(6000);
  expect([replies.at(-1), states.at(-1)]).toEqual([null, "unavailable"]);
});

test("a panel that opens during a long failure says at once that the positions are old", async () => {
  const { states } = follow();
  await pass(0);
  answer = refuse(500);
  await pass(30_000);
  expect(states.at(-1)).toBe("stale");
  const { container, unmount } = render(createElement(PositionsStatusHint, { exchange }));
  ends.push(unmount);
  await act(() => pass(0));
  expect(container.textContent).toContain("Letzter erfolgreicher Abruf");
});

test("while the server reports changes, the positions are requested after each change, but otherwise rarely", async () => {
  const { states } = follow();
  await pass(0);
  stream.send({ art: "verbunden", boerse: exchange });
  await pass(0);
  server.asked.length = 0;
  await pass(60_000);
  expect(server.asked).toHaveLength(3);
  stream.send({ art: "positionen", boerse: "okx" });
  await pass(0);
  expect(server.asked).toHaveLength(3);
  stream.send({ art: "positionen", boerse: exchange });
  await pass(0);
  expect(server.asked).toHaveLength(4);
  stream.send({ art: "getrennt", boerse: exchange });
  await pass(6000);
  expect(server.asked).toHaveLength(7);
  // The positions don't become stale just because they are requested less often.
  expect(states).toEqual(["loading", "live"]);
});

test("a busy account is requested once a second, and its last change is seen", async () => {
  const { replies } = follow();
  stream.send({ art: "verbunden", boerse: exchange });
  await pass(0);
  server.asked.length = 0;
  for (let event = 0; event < 300; event++) {
    stream.send({ art: event % 2 ? "orders" : "positionen", boerse: exchange });
    await pass(200);
  }
  expect(server.asked.length).toBeLessThanOrEqual(61);
  const last = { ok: true, futures: { positions: [BTC] } };
  answer = () => last;
  stream.send({ art: "positionen", boerse: exchange });
  await pass(1000);
  expect(replies.at(-1)).toEqual(last);
});

test("visible positions are requested often, because the server doesn't report new prices", async () => {
  follow();
  stream.send({ art: "verbunden", boerse: exchange });
  await pass(0);
  server.asked.length = 0;
  const leave = [watchPositionValues(exchange), watchPositionValues(exchange)];
  await pass(29_000);
  expect(server.asked).toHaveLength(10);
  for (const end of leave) end();
  await pass(3000);
  server.asked.length = 0;
  await pass(60_000);
  expect(server.asked).toHaveLength(3);
});

test("the positions are also requested rarely if the last page had left the stream open", async () => {
  const open = new Set([exchange]);
  const start = async (name = "") => {
    // The stream sends this event only when it opens.
    if (!open.has(name)) stream.send({ art: "bereit", boerse: name });
    open.add(name);
    return true;
  };
  const end = async (name = "") => open.delete(name);
  installHost({ api: server, cryptoStrom: { start, stop: end, onEreignis: stream.on } });
  follow();
  await pass(0);
  server.asked.length = 0;
  await pass(60_000);
  expect(server.asked).toHaveLength(3);
});

test("a refresh during a request leads to another request, and ended subscriptions get nothing", async () => {
  const slow = later<unknown>();
  answer = () => slow.promise;
  const { replies, leave } = follow();
  await pass(0);
  refreshCryptoPositions(exchange);
  slow.settle({ ok: true, futures: { positions: [] } });
  await pass(0);
  expect([server.asked.length, replies.length]).toEqual([2, 2]);
  const late = later<unknown>();
  answer = () => late.promise;
  refreshCryptoPositions();
  stop.mockClear();
  leave();
  expect(stop).toHaveBeenCalledWith(exchange);
  late.settle({ ok: true });
  await pass(60_000);
  expect([server.asked.length, replies.length]).toEqual([3, 2]);
  expect(follow().states).toEqual(["loading"]);
});

const BTC = { symbol: "BTCUSDT", holdSide: "long", size: 0.015, available: 0.01, cTime: "7" };

test.each<[string, unknown, unknown]>([
  ["numbers written as strings", [{ ...BTC, size: "0.015", available: "0.01" }], { positions: [BTC] }],
  [
    "objects instead of numbers",
    [{ ...BTC, liquidationPrice: { toString: 1 }, cTime: { toString: 1 } }],
    { positions: [{ ...BTC, cTime: undefined }] },
  ],
  ["some invalid entries", [null, { symbol: 5 }, BTC], { positions: [BTC], isIncomplete: true }],
  [
    "sides without a position",
    [{ ...BTC, holdSide: "short", size: "0" }, BTC, { symbol: "ETHUSDT", holdSide: null, size: 0 }],
    { positions: [BTC] },
  ],
  ["only invalid entries", [{ ...BTC, size: "many" }], undefined],
  ["no list", "busy", undefined],
  ["an empty list", [], { positions: [] }],
])("an answer with %s gives exactly the positions that can be read", async (_, positions, expected) => {
  answer = () => ({ ok: true, futures: { positions } });
  const { replies } = follow();
  await pass(0);
  expect(replies).toEqual([{ ok: true, ...(expected !== undefined && { futures: expected }) }]);
});
