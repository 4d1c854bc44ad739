import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeAccountEvent, BridgePositionsEvent } from "../../../src/page-api/types";
import { setBridgeDataEnabled } from "../../state/accounts/bridge-data";
import { BrokerStore } from "../../state/accounts/broker-store";
import { AuthStore } from "../../state/server/auth-store";
import { installHost, pushChannel, serverOf } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { watchJournalPositionEvents } from "./watch-positions";

const pushes = pushChannel<BridgePositionsEvent>();
const figures = pushChannel<BridgeAccountEvent>();
let office: Record<string, unknown>;
let futures: unknown;
let filed: string[];
let log: string[];
let seen: Element | null;
let stop: () => void;

beforeEach(async () => {
  vi.useFakeTimers();
  office = { connectionId: "B", status: "connected", positions: held("9") };
  futures = { positions: [] };
  filed = [];
  log = [];
  installHost({
    api: serverOf({
      "/api/bridge/data": () => ({ connected: true, connections: [office] }),
      "/api/crypto/trade/positions": () => ({ ok: true, futures }),
      "/api/personal-journal/screenshot": ({ body }) => {
        const { kontoId, symbol, seite, ereignis } = body as Record<string, string>;
        filed.push([kontoId, symbol, seite, ereignis].join(" "));
        return { id: "1" };
      },
    }),
    bridge: { onPositions: pushes.on, onAccount: figures.on },
    screenshot: { capture: async () => ({ png: "AAAA", breite: 1, hoehe: 1 }) },
  });
  document.body.innerHTML =
    '<section><div data-tagebuch-symbol="BTCUSD"></div></section><section><div data-tagebuch-symbol="EURUSD"></div></section>';
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockReturnValue({ ...new DOMRect(0, 0, 400, 300), width: 400 });
  seen = null;
  // `seen` is the element in front. By default there is none, so no chart counts as visible.
  document.elementFromPoint = () => seen;
  AuthStore.setState({ authenticated: true, userId: "me" });
  const account = (id: string, platform = "mt5") => ({ id, platform, enabled: true }) as Connection;
  BrokerStore.setState({ connections: [account("A"), account("B"), account("crypto-okx", "crypto")] });
  setBridgeDataEnabled(true);
  stop = watchJournalPositionEvents((line) => log.push(line));
  await pass(100);
});
afterEach(() => {
  stop();
  setBridgeDataEnabled(false);
  vi.useRealTimers();
});

const held = (...tickets: string[]) => tickets.map((ticket) => ({ ticket, symbol: "EURUSD", type: "sell", volume: 1 }));
const push = (...tickets: string[]) => {
  pushes.send({ connection_id: "A", positions: held(...tickets) } as unknown as BridgePositionsEvent);
  return pass(10);
};
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const chartOf = (symbol: string) => document.querySelector(`[data-tagebuch-symbol="${symbol}"]`);

test("one picture is taken when a position opens or closes, and none for positions that were open at the start", async () => {
  seen = chartOf("EURUSD");
  await push("1");
  await push("1", "2");
  await push("2");
  await push("1", "2");
  await pass(1600);
  expect(filed).toEqual(["A EURUSD short offen", "A EURUSD short geschlossen", "A EURUSD short offen"]);
});

test("an account that can't be read hasn't closed its positions", async () => {
  seen = chartOf("EURUSD");
  for (const away of [{ status: "offline", positions: [] }, { positions: null }]) {
    office = { connectionId: "B", ...away };
    await pass(4000);
  }
  futures = undefined;
  await pass(4000);
  office = { connectionId: "B", status: "connected", positions: held("9") };
  await pass(4000);
  expect(filed).toEqual([]);
  office = { ...office, positions: [] };
  await pass(4000);
  expect(filed).toEqual(["B EURUSD short geschlossen"]);
});

test("if another account signs in, no position counts as opened or closed", async () => {
  const signedIn = (currency: string) =>
    figures.send({ connection_id: "A", balance: 100, currency } as BridgeAccountEvent);
  seen = chartOf("EURUSD");
  signedIn("USD");
  await push("1", "2");
  // The new account's positions arrive first. Only its currency, which comes later, shows that the account has changed.
  await push("7");
  signedIn("JPY");
  await push("7");
  await pass(1600);
  expect(filed).toEqual([]);
  await push("7", "8");
  await pass(1600);
  expect(filed).toEqual(["A EURUSD short offen"]);
});

test("a position at an exchange is photographed on a chart of its coin, once nothing covers the chart", async () => {
  seen = document.body;
  futures = { positions: [{ symbol: "BTCUSDT", holdSide: "long", size: 1, cTime: 5 }] };
  await pass(10_000);
  expect([filed, log]).toEqual([[], []]);
  seen = chartOf("BTCUSD");
  await pass(1600);
  expect(filed).toEqual(["okx BTCUSDT long offen"]);
});

test("at most twelve pictures are taken in a minute", async () => {
  await pass(300_000);
  seen = chartOf("EURUSD");
  await push();
  await push(...Array.from({ length: 13 }, (_, at) => String(at)));
  await pass(1600);
  expect(filed).toHaveLength(12);
  expect(log).toContain("uebersprungen (Limit): EURUSD offen");
});
