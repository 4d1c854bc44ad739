import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { BridgeAccountEvent, BridgeCallResult, BridgePositionsEvent } from "../../../../src/page-api/types";
import { installHost, pushChannel } from "../../../state/test-host";
import type { Connection } from "../../../state/types";
import type { SentCommand } from "./command-traces";
import { closeMtPosition, modifyMtPosition, placeMtOrder } from "./mt-commands";

const OPEN_COMMANDS = "terminal.user-mark.open-commands";
const ORDER: SentCommand = {
  account: "A",
  action: "order",
  symbol: "EURUSD",
  side: "buy",
  size: 0.1,
  before: null,
};
const OLD = { ticket: "1", volume: 0.2 };
const POSITION = { ...ORDER, ticket: "1" };

/** Loads all modules again, as a reload of the page does. Only stored data is kept. */
async function loadPage() {
  window.dispatchEvent(new Event("pagehide"));
  vi.clearAllTimers();
  vi.resetModules();
  pushes = pushChannel();
  figures = pushChannel();
  installHost(host());
  const { followAccounts } = await import("../../../state/accounts/account-news");
  const { setBridgeDataEnabled } = await import("../../../state/accounts/bridge-data");
  const { toast } = await import("../../../ui");
  const { askFirst } = await import("../../commands/ask-first");
  const { warningAt } = await import("../../commands/running-commands");
  const { resumeCommands, sendCommand } = await import("./send-command");
  followAccounts(() => {});
  push(OLD);
  figures.send({ connection_id: "A", balance: 10_000, currency: "USD" } as BridgeAccountEvent);
  resumeCommands();
  await vi.advanceTimersByTimeAsync(10);
  return { toast, askFirst, warningAt, sendCommand, resumeCommands, setBridgeDataEnabled };
}

let page: Awaited<ReturnType<typeof loadPage>>;
let pushes: ReturnType<typeof pushChannel<BridgePositionsEvent>>;
let figures: ReturnType<typeof pushChannel<BridgeAccountEvent>>;
let answer: BridgeCallResult;
let deals: { time?: number; [field: string]: unknown }[];
let truncated: boolean;
let results: object[];
let relayId: string;
let run: string;
let hasOthers: boolean;

beforeEach(async () => {
  vi.useFakeTimers();
  deals = [];
  truncated = false;
  results = [];
  relayId = "r1";
  run = "first";
  hasOthers = false;
  // The pages of the last test write their pending changes now. Otherwise, `loadPage` would start with them.
  window.dispatchEvent(new Event("pagehide"));
  localStorage.clear();
  page = await loadPage();
});
afterEach(() => vi.useRealTimers());

const host = (): Parameters<typeof installHost>[0] => ({
  api: {
    fetch: async ({ method }) => ({
      status: 200,
      ok: true,
      data: method === "POST" ? { commandId: relayId } : { results },
    }),
  },
  bridge: {
    onPositions: pushes.on,
    onAccount: figures.on,
    getState: async () => ({ state: "running", run, hasOthers }),
    trade: async () => answer,
    historyDeals: async ({ days }) => {
      const since = Date.now() / 1000 - Number(days) * 86_400;
      return { ok: true, result: { deals: deals.filter(({ time = since }) => time >= since), truncated } };
    },
  },
});

const push = (...positions: object[]) =>
  pushes.send({
    connection_id: "A",
    positions: positions.map((each) => ({ symbol: "EURUSD", type: "buy", volume: 0.1, ...each })),
  } as BridgePositionsEvent);

async function send(local = true): Promise<void> {
  const conn = { connectionId: "A", local, platform: "mt5" };
  const { before: _, ...order } = ORDER;
  const sending = page.sendCommand({ ...order, id: "c1", panelId: "trade", done: () => "done" }, (way) =>
    placeMtOrder({ ...way, symbol: "EURUSD", side: "buy", volume: 0.1, conn }),
  );
  await vi.advanceTimersByTimeAsync(local ? 10 : 10_500);
  await sending;
}
const told = () => page.toast.list().map(({ text }) => text);
const asks = () => page.warningAt({ account: "A", symbol: "EURUSD" }) !== null;
const NAME = "Buy 0.10 EURUSD · A";

test("an order that is still being sent isn't reported as unclear when earlier commands are resumed", async () => {
  answer = { ok: true, result: { success: true } };
  const sending = send();
  page.resumeCommands();
  expect([told(), asks()]).toEqual([[], false]);
  await sending;
  expect(told()).toEqual(["done"]);
});

test("if the bridge ends during an order, the order is found in the account, and the message is corrected", async () => {
  answer = { ok: false, error: "bridge exited (code=null, signal=SIGKILL)" };
  await send();
  expect([told(), asks()]).toEqual([[`${NAME}: Timeout — keine Bestätigung, bitte Position prüfen`], true]);
  await vi.advanceTimersByTimeAsync(1000);
  push(OLD, { ticket: "2" });
  expect([told(), asks()]).toEqual([[`${NAME}: wurde doch ausgeführt.`], false]);
});

test("if trading is switched off in MetaTrader, the message says how to switch it on", async () => {
  answer = { ok: true, result: { success: false, error: "retcode_10027" } };
  await send();
  expect(told()).toEqual([
    expect.stringMatching(/AutoTrading im Terminal deaktiviert\. In MetaTrader .*»Algo-Trading«/),
  ]);
});

test.each([
  ["an old position isn't taken for the order's position", ORDER, [{ ticket: "7" }]],
  ["a missing position isn't taken for a closed one", { ...POSITION, action: "close", size: 0.2 }, []],
] as const)(
  "when another account is signed in to the same program, %s",
  async (_, { before: __, ...command }, held) => {
    answer = { ok: false, error: "bridge exited (code=null, signal=SIGKILL)" };
    const conn = { connectionId: "A", local: true, platform: "mt5" };
    await page.sendCommand({ ...command, id: "c1", panelId: "trade", done: () => "done" }, (way) =>
      placeMtOrder({ ...way, symbol: "EURUSD", side: "buy", volume: 0.1, conn }),
    );
    const lastWeek = Date.now() / 1000 - 7 * 86_400;
    deals = [{ ticket: 9, symbol: "EURUSD", type: 0, entry: 0, volume: 0.1, time: lastWeek }];
    // The new account's positions come before its balance. The next bridge process lists no deal of the command.
    for (const ms of [1000, 1000, 25_000, 25_000]) {
      await vi.advanceTimersByTimeAsync(ms);
      push(...held);
      figures.send({ connection_id: "A", balance: 500, currency: "EUR" } as BridgeAccountEvent);
      await vi.advanceTimersByTimeAsync(10);
      run = "next";
    }
    expect(told()).toEqual([expect.stringContaining("bitte Position prüfen")]);
  },
);

test("when the outcome of the first order is known, the questions about it disappear from all panels", async () => {
  answer = { ok: false, error: "RPC timeout: method=trade" };
  await send();
  const place = { account: "A", symbol: "EURUSD" };
  const question = { place, warning: page.warningAt(place) ?? "", command: "Buy", onYes: () => {} };
  for (const panel of ["trade", "trade-2"]) page.askFirst(panel, question);
  expect(told()).toHaveLength(3);
  await vi.advanceTimersByTimeAsync(1000);
  push(OLD, { ticket: "2" });
  expect(told()).toEqual([`${NAME}: wurde doch ausgeführt.`]);
});

/** Waits long enough for everything that the last bridge process had passed on, and sends the positions again. */
const listAgain = async () => {
  for (const ms of [1000, 25_000]) {
    await vi.advanceTimersByTimeAsync(ms);
    push(OLD);
    await vi.advanceTimersByTimeAsync(10);
  }
};

test("an order counts as not carried out only if the next bridge process lists neither its position nor its deal", async () => {
  answer = { ok: false, error: "bridge exited (code=null, signal=SIGKILL)" };
  deals = [{ symbol: "EURUSD", type: 0, entry: 0, volume: 0.1, time: Date.now() / 1000 }];
  await send();
  run = "next";
  await listAgain();
  expect(asks()).toBe(true);
  deals = [];
  truncated = true;
  await listAgain();
  expect(asks()).toBe(true);
  truncated = false;
  await listAgain();
  expect([told(), asks()]).toEqual([[`${NAME}: wurde nicht ausgeführt.`], false]);
});

test("deals that don't show an order's outcome are requested less and less often", async () => {
  answer = { ok: false, error: "bridge exited (code=null, signal=SIGKILL)" };
  await send();
  run = "next";
  deals = [{ symbol: "EURUSD", type: 0, entry: 0, volume: 0.1, time: Date.now() / 1000 }];
  const { bridge } = window.terminal as NonNullable<typeof window.terminal>;
  const asked = vi.spyOn(bridge, "historyDeals");
  for (let second = 0; second < 600; second++) {
    await vi.advanceTimersByTimeAsync(1000);
    push(OLD);
  }
  expect(asks()).toBe(true);
  expect(asked.mock.calls.length).toBeLessThan(20);
});

test("an order never counts as not carried out while an earlier bridge process may still be running", async () => {
  answer = { ok: false, error: "bridge exited (code=null, signal=SIGKILL)" };
  hasOthers = true;
  await send();
  run = "next";
  await listAgain();
  expect(asks()).toBe(true);
  run = "alone";
  hasOthers = false;
  await listAgain();
  expect([told(), asks()]).toEqual([[`${NAME}: wurde nicht ausgeführt.`], false]);
});

test("the computer's sleep doesn't count as time to wait for an order, because the trading program slept, too", async () => {
  answer = { ok: false, error: "bridge exited (code=null, signal=SIGKILL)" };
  await send();
  run = "next";
  await vi.advanceTimersByTimeAsync(1000);
  push(OLD);
  await vi.advanceTimersByTimeAsync(10);
  const awake = performance.now.bind(performance);
  // On Windows, `performance.now` includes the sleep.
  vi.spyOn(performance, "now").mockImplementation(() => awake() + 8 * 3_600_000);
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  for (const isAsked of [true, true, false]) {
    push(OLD);
    await vi.advanceTimersByTimeAsync(10);
    expect(asks()).toBe(isAsked);
    await vi.advanceTimersByTimeAsync(20_000);
  }
});

test("an order whose position was closed over the weekend isn't reported as not carried out", async () => {
  answer = { ok: false, error: "bridge exited (code=null, signal=SIGKILL)" };
  await send();
  deals = [{ symbol: "EURUSD", type: 0, entry: 0, volume: 0.1, time: Date.now() / 1000 }];
  vi.setSystemTime(Date.now() + 62 * 3_600_000);
  run = "next";
  await listAgain();
  expect([told(), asks()]).toEqual([[`${NAME}: Timeout — keine Bestätigung, bitte Position prüfen`], true]);
});

test("an order stays unclear as long as the bridge process that got it is running", async () => {
  answer = { ok: true, result: { success: false, error: "query_timeout" } };
  await send();
  await vi.advanceTimersByTimeAsync(600_000);
  await listAgain();
  expect(asks()).toBe(true);
  run = "next";
  await listAgain();
  expect(asks()).toBe(false);
});

test("if the page is reloaded during an order, it asks before the next order until the outcome is known", async () => {
  answer = new Promise(() => {}) as never;
  void send();
  // The page can also crash, so the order must be stored at once.
  expect(localStorage.getItem(OPEN_COMMANDS)).toContain(NAME);
  // Wait for the delayed write, which would replace the entry that is added below.
  await vi.advanceTimersByTimeAsync(100);
  const stored = JSON.parse(localStorage.getItem(OPEN_COMMANDS) ?? "");
  stored.state.commands.odd = { sent: 1 };
  localStorage.setItem(OPEN_COMMANDS, JSON.stringify(stored));
  page = await loadPage();
  expect([told(), asks()]).toEqual([
    [`${NAME}: Status unbekannt — bitte in »Positionen« prüfen (Order evtl. ausgeführt).`],
    true,
  ]);
  await vi.advanceTimersByTimeAsync(1000);
  push(OLD, { ticket: "2" });
  expect([told(), asks()]).toEqual([[`${NAME}: wurde doch ausgeführt.`], false]);
  page = await loadPage();
  expect(asks()).toBe(false);
});

test("a result that the server lists late is still reported", async () => {
  await send(false);
  expect(asks()).toBe(true);
  await vi.advanceTimersByTimeAsync(30_000);
  results = [{ commandId: "r1", success: false, message: "retcode_10018" }];
  await vi.advanceTimersByTimeAsync(60_000);
  expect([told(), asks()]).toEqual([[`${NAME}: wurde nicht ausgeführt.`], false]);
});

test("if an order was carried out only in part, a later message says how much", async () => {
  answer = { ok: true, result: { success: false, error: "retcode_10010" } };
  await send();
  expect(told()).toEqual([`${NAME}: Nur teilweise ausgeführt`]);
  await vi.advanceTimersByTimeAsync(1000);
  push(OLD, { ticket: "2", volume: 0.04 });
  expect(told()).toEqual([`Nur teilweise ausgeführt, 0.04 Lot: ${NAME}.`]);
  expect(asks()).toBe(true);
});

test.each([
  ["close", false],
  ["part", true],
] as const)("asks again, or not, after a %s that was carried out only in part", async (action, expected) => {
  answer = { ok: true, result: { success: false, error: "retcode_10010" } };
  const command = { ...POSITION, action, size: 0.2, id: "c1", panelId: "positions", done: () => "" };
  const conn = { connectionId: "A", local: true, platform: "mt5" };
  await page.sendCommand(command, (way) => closeMtPosition({ ...way, conn, ticket: "1" }));
  const asksAtPosition = () => page.warningAt({ account: "A", ticket: "1" }) !== null;
  expect(asksAtPosition()).toBe(expected);
  await vi.advanceTimersByTimeAsync(1000);
  push({ ...OLD, volume: 0.15 });
  expect([told(), asksAtPosition()]).toEqual([[expect.stringContaining("0.05 Lot")], expected]);
});

test("a late answer that an order was carried out only in part isn't taken for a complete order", async () => {
  await send(false);
  results = [{ commandId: "r1", success: false, message: "retcode_10010" }];
  await vi.advanceTimersByTimeAsync(60_000);
  push(OLD, { ticket: "2", volume: 0.04 });
  expect(told()).toEqual([`Nur teilweise ausgeführt, 0.04 Lot: ${NAME}.`]);
});

test("the position of an equal order that was just carried out isn't taken for the position of the unclear order", async () => {
  answer = { ok: true, result: { success: true } };
  await send();
  answer = { ok: false, error: "RPC timeout: method=trade" };
  await send();
  await vi.advanceTimersByTimeAsync(1000);
  push(OLD, { ticket: "2" });
  expect(asks()).toBe(true);
  push(OLD, { ticket: "2" }, { ticket: "3" });
  expect(asks()).toBe(false);
});

test("an equal order that was listed before the unclear order isn't counted twice", async () => {
  answer = { ok: true, result: { success: true } };
  await send();
  await vi.advanceTimersByTimeAsync(1500);
  push(OLD, { ticket: "2" });
  answer = { ok: false, error: "RPC timeout: method=trade" };
  await send();
  await vi.advanceTimersByTimeAsync(1000);
  push(OLD, { ticket: "2" });
  expect(asks()).toBe(true);
  push(OLD, { ticket: "2" }, { ticket: "3" });
  expect([told(), asks()]).toEqual([[`${NAME}: wurde doch ausgeführt.`], false]);
});

test.each([
  ["the bridge on this computer", true],
  ["the server", false],
])("a warning appears if an older stop arrives after the newer one, through %s", async (_, local) => {
  const conn = { connectionId: "A", local, platform: "mt5" };
  const move = async (price: number) => {
    const moving = page.sendCommand(
      {
        ...POSITION,
        action: "modify",
        size: 0.2,
        level: { kind: "sl", price },
        id: `sl ${price}`,
        panelId: "chart",
        done: () => `moved to ${price}`,
      },
      (way) => modifyMtPosition({ ...way, conn, ticket: "1", sl: price }),
    );
    await vi.advanceTimersByTimeAsync(local ? 10 : 11_000);
    await moving;
  };
  answer = { ok: false, error: "RPC timeout: method=trade" };
  await move(1.12668);
  answer = { ok: true, result: { success: true } };
  results = [{ commandId: "r2", success: true }];
  relayId = "r2";
  await move(1.12828);
  push({ ...OLD, sl: 1.12828 });
  results = [{ commandId: "r1", success: true }];
  await vi.advanceTimersByTimeAsync(10_000);
  expect(told()).toEqual([expect.stringMatching(/^SL 1.12668 .* (bitte Position prüfen|evtl. gesetzt\).)$/)]);
  push({ ...OLD, sl: 1.12668 });
  expect(page.toast.list()).toMatchObject([
    { tone: "warning", text: expect.stringContaining("SL liegt nun bei 1.12668, nicht mehr bei 1.12828") },
  ]);
});

test("the result of a second close isn't taken for the result of the first", async () => {
  answer = { ok: false, error: "RPC timeout: method=trade" };
  const conn = { connectionId: "A", local: true, platform: "mt5" };
  const close = (id: string, size?: number) =>
    page.sendCommand(
      { ...POSITION, action: size ? "part" : "close", size: size ?? 0.2, id, panelId: "positions", done: () => id },
      (way) => closeMtPosition({ ...way, conn, ticket: "1", volume: size }),
    );
  await close("first half", 0.1);
  answer = { ok: true, result: { success: true } };
  await close("second half", 0.1);
  await vi.advanceTimersByTimeAsync(1000);
  push({ ticket: "1", volume: 0.1 });
  expect([told(), page.warningAt({ account: "A", ticket: "1" })]).toEqual([
    [expect.stringContaining("Timeout — keine Bestätigung"), "second half"],
    expect.stringContaining("läuft vielleicht noch"),
  ]);
  // The unclear close may still run, and an order against the position would then open the opposite position.
  expect(asks()).toBe(true);
  await close("the rest");
  await vi.advanceTimersByTimeAsync(1000);
  push();
  expect([told(), asks()]).toEqual([["the rest"], false]);
});

test("a sale that the user closes isn't taken for the result of an order against it", async () => {
  push({ ticket: "1", type: "sell" });
  answer = { ok: false, error: "RPC timeout: method=trade" };
  await send();
  let carryOut = (_: BridgeCallResult) => {};
  answer = new Promise((resolve) => (carryOut = resolve)) as never;
  const sale = { ...POSITION, action: "close", side: "sell", id: "c2", panelId: "positions", done: () => "" } as const;
  const conn = { connectionId: "A", local: true, platform: "mt5" };
  const closing = page.sendCommand(sale, (way) => closeMtPosition({ ...way, conn, ticket: "1" }));
  await vi.advanceTimersByTimeAsync(1000);
  push();
  expect(asks()).toBe(true);
  carryOut({ ok: true, result: { success: true } });
  await closing;
  push();
  expect(asks()).toBe(true);
});

describe("on a netting account, where all commands change one position", () => {
  const LOST: BridgeCallResult = { ok: false, error: "RPC timeout: method=trade" };
  const DONE: BridgeCallResult = { ok: true, result: { success: true } };
  const conn = { connectionId: "A", local: true, platform: "mt5" };
  const order = (id: string, side: "buy" | "sell", volume: number) =>
    page.sendCommand({ ...ORDER, id, side, size: volume, panelId: id, done: () => "done" }, (way) =>
      placeMtOrder({ ...way, symbol: "EURUSD", side, volume, conn }),
    );
  const news = () => told().filter((text) => /wurde/.test(text));

  test("an order doesn't count as carried out because of another order or a partial close", async () => {
    push({ ticket: "1", type: "sell", volume: 0.4 });
    answer = LOST;
    await order("first", "buy", 0.1);
    answer = DONE;
    await order("other", "buy", 0.2);
    await vi.advanceTimersByTimeAsync(1000);
    push({ ticket: "1", type: "sell", volume: 0.2 });
    const half = { ...POSITION, side: "sell", action: "part", size: 0.1, id: "half", panelId: "half" } as const;
    await page.sendCommand({ ...half, done: () => "" }, (way) =>
      closeMtPosition({ ...way, conn, ticket: "1", volume: 0.1 }),
    );
    answer = LOST;
    await order("second", "buy", 0.1);
    await vi.advanceTimersByTimeAsync(1000);
    push({ ticket: "1", type: "sell", volume: 0.1 });
    expect(news()).toEqual([]);
  });

  test("the late result of the order before isn't taken for that of a lost order", async () => {
    const other = { ticket: "9", symbol: "GBPUSD" };
    push({ ticket: "1", type: "sell", volume: 0.2 }, other);
    answer = DONE;
    await order("before", "buy", 0.3);
    await vi.advanceTimersByTimeAsync(10);
    answer = LOST;
    await order("lost", "buy", 0.1);
    await vi.advanceTimersByTimeAsync(1000);
    push({ ticket: "2" }, other);
    expect(news()).toEqual([]);
  });

  test("orders that cancel each other out aren't reported as not carried out after the bridge has ended", async () => {
    push();
    answer = LOST;
    await order("first", "buy", 0.1);
    await order("second", "sell", 0.1);
    const time = Date.now() / 1000;
    deals = [
      { symbol: "EURUSD", type: 1, entry: 1, volume: 0.1, time },
      { symbol: "EURUSD", type: 0, entry: 0, volume: 0.1, time },
    ];
    run = "next";
    for (const ms of [1000, 25_000]) {
      await vi.advanceTimersByTimeAsync(ms);
      push();
      await vi.advanceTimersByTimeAsync(10);
    }
    expect(news()).toEqual([]);
  });

  test("a position that is closed elsewhere much later isn't taken for the order's result", async () => {
    push({ ticket: "1", type: "sell" });
    answer = LOST;
    await order("first", "buy", 0.1);
    await vi.advanceTimersByTimeAsync(1000);
    push({ ticket: "1", type: "sell" });
    await vi.advanceTimersByTimeAsync(60_000);
    push();
    expect(news()).toEqual([]);
  });
});

describe("on MetaTrader 4, which lists only closed trades", () => {
  const conn = { connectionId: "A", local: true, platform: "mt4" };
  const order = (id: string, side: "buy" | "sell", size = 0.1) =>
    page.sendCommand({ ...ORDER, id, side, size, panelId: id, done: () => "" }, (way) =>
      placeMtOrder({ ...way, symbol: "EURUSD", side, volume: size, conn }),
    );
  const restartBridge = async (...held: object[]) => {
    run = "next";
    for (const ms of [1000, 25_000]) {
      await vi.advanceTimersByTimeAsync(ms);
      push(...held);
      await vi.advanceTimersByTimeAsync(10);
    }
  };
  beforeEach(async () => {
    const { BrokerStore } = await import("../../../state/accounts/broker-store");
    BrokerStore.setState({ connections: [{ id: "A", platform: "mt4", local: true, enabled: true } as Connection] });
  });

  test("a sale just after a partial close isn't reported as not carried out while its position is open", async () => {
    answer = { ok: true, result: { success: true } };
    const half = { ...POSITION, action: "part", id: "half", panelId: "half", done: () => "" } as const;
    await page.sendCommand(half, (way) => closeMtPosition({ ...way, conn, ticket: "1", volume: 0.1 }));
    deals = [{ symbol: "EURUSD", type: 0, entry: 1, volume: 0.1, time: Date.now() / 1000 }];
    await vi.advanceTimersByTimeAsync(5000);
    push({ ticket: "2" });
    answer = { ok: false, error: "bridge exited (code=null, signal=SIGKILL)" };
    await order("sale", "sell");
    await restartBridge({ ticket: "2" }, { ticket: "3", type: "sell" });
    expect([told(), asks()]).toEqual([[expect.stringContaining("bitte Position prüfen")], true]);
  });

  test.each([0.1, 0.05])("a lost order of 0.1 lots isn't confused with the next order of %s lots", async (size) => {
    answer = { ok: false, error: "RPC timeout: method=trade" };
    await order("lost", "buy");
    answer = { ok: true, result: { success: true } };
    await order("next", "buy", size);
    await restartBridge(OLD, { ticket: "2", volume: size });
    expect([told(), asks()]).toEqual([[`${NAME}: wurde nicht ausgeführt.`], false]);
  });
});

test("if a position is closed while its stop is being moved, nothing more is said about the stop", async () => {
  const conn = { connectionId: "A", local: true, platform: "mt5" };
  let lose = (_: BridgeCallResult) => {};
  answer = new Promise((resolve) => (lose = resolve)) as never;
  const stop = {
    ...POSITION,
    action: "modify",
    level: { kind: "sl", price: 1.1 },
    id: "stop",
    panelId: "chart",
  } as const;
  const moving = page.sendCommand({ ...stop, done: () => "" }, (way) =>
    modifyMtPosition({ ...way, conn, ticket: "1", sl: 1.1 }),
  );
  await vi.advanceTimersByTimeAsync(10);
  answer = { ok: true, result: { success: true } };
  const close = { ...POSITION, action: "close", id: "close", panelId: "positions", done: () => "closed" } as const;
  await page.sendCommand(close, (way) => closeMtPosition({ ...way, conn, ticket: "1" }));
  lose({ ok: false, error: "RPC timeout: method=trade" });
  await moving;
  expect(told()).toEqual(["closed"]);
});

test("a close doesn't count as carried out because its account has left the list", async () => {
  page.setBridgeDataEnabled(true);
  answer = { ok: false, error: "RPC timeout: method=trade" };
  const conn = { connectionId: "A", local: true, platform: "mt5" };
  const command = { ...POSITION, action: "close", size: 0.2, id: "c1", panelId: "positions", done: () => "" } as const;
  await page.sendCommand(command, (way) => closeMtPosition({ ...way, conn, ticket: "1" }));
  await vi.advanceTimersByTimeAsync(1000);
  // The bridge program sends data for another moment. Then it ends, and the server stops listing its account.
  push(OLD);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(told()).toEqual([expect.stringContaining("Timeout — keine Bestätigung")]);
  deals = [{ symbol: "EURUSD", type: 1, entry: 1, volume: 0.2, time: Date.now() / 1000 }];
  push();
  await vi.advanceTimersByTimeAsync(10);
  expect(told()).toEqual([expect.stringContaining("wurde doch ausgeführt")]);
  page.setBridgeDataEnabled(false);
});
