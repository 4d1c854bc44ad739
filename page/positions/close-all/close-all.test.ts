import { act, cleanup, render, screen } from "@testing-library/react";
import { createElement } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeCallResult, BridgePositionsEvent, MtTradeCommand } from "../../../src/page-api/types";
import { ChartPositionsFilterStore } from "../../chart/positions-filter-store";
import { accountNewsNow, followAccounts } from "../../state/accounts/account-news";
import { ServerAccountsStore } from "../../state/accounts/accounts-known";
import { setBridgeDataEnabled } from "../../state/accounts/bridge-data";
import { BrokerStore } from "../../state/accounts/broker-store";
import { installHost, later, pushChannel, serverOf } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { setLanguage } from "../../texts";
import { CommandsStore, whileFree } from "../../trading/commands/running-commands";
import { OpenCommandsStore } from "../../trading/metatrader/sending/open-commands";
import { toast } from "../../ui";
import { CloseAllPositionsDialog } from "./CloseAllPositionsDialog";
import { askToCloseAll, CloseAllStore, closeAll, hiddenText } from "./close-all-desk";
import { openNow } from "./open-now";

const account = (id: string, local: boolean): Connection =>
  ({ id, local, platform: "mt5", label: id, broker: id, state: "connected", enabled: true }) as Connection;
const HOME = account("Home", true);
const OFFICE = account("Office", false);

const pushes = pushChannel<BridgePositionsEvent>();
const sent: string[] = [];
/** The bridge's answers to closes, by ticket. Default: `DONE`. */
let answers: Record<string, BridgeCallResult | Promise<BridgeCallResult>>;
let office: object[];
/** True if the account "Office" accepts commands but never reports their outcome. */
let isOfficeDeaf: boolean;
/** Called before the bridge program on this computer gets a close. */
let onSend: () => void;
let server: ReturnType<typeof serverOf>;
/** The deals in the history of the account "Home". */
let deals: object[];
let stop: () => void;

const DONE: BridgeCallResult = { ok: true, result: { success: true } };
const REFUSED: BridgeCallResult = { ok: true, result: { success: false, error: "retcode_10013" } };

beforeEach(async () => {
  ServerAccountsStore.setState({ known: "known" });
  vi.useFakeTimers();
  await setLanguage("en");
  sent.length = 0;
  answers = {};
  deals = [];
  office = [];
  isOfficeDeaf = false;
  onSend = () => {};
  server = serverOf({
    "/api/bridge/data": () => ({
      connected: true,
      connections: [{ connectionId: "Office", status: "connected", positions: office }],
    }),
    "/api/bridge/close-position": ({ body }) => {
      const { ticket } = body as { ticket: string };
      sent.push(ticket);
      return { commandId: isOfficeDeaf ? "swallowed" : `r${ticket}` };
    },
    "/api/bridge/results": () => ({
      results: isOfficeDeaf ? [] : sent.map((ticket) => ({ commandId: `r${ticket}`, success: true })),
    }),
  });
  installHost({
    api: server,
    bridge: {
      onPositions: pushes.on,
      getState: async () => ({ state: "running", run: "first" }),
      trade: async ({ ticket }: MtTradeCommand) => {
        onSend();
        sent.push(String(ticket));
        return answers[String(ticket)] ?? DONE;
      },
      historyDeals: async () => ({ ok: true, result: { deals } }),
    },
  });
  BrokerStore.getState().setConnections([HOME, OFFICE]);
  setBridgeDataEnabled(true);
  stop = followAccounts(() => {});
  await vi.advanceTimersByTimeAsync(10);
});
afterEach(() => {
  cleanup();
  stop();
  CloseAllStore.setState(CloseAllStore.getInitialState());
  setBridgeDataEnabled(false);
  CommandsStore.setState(CommandsStore.getInitialState());
  OpenCommandsStore.setState({ commands: {} });
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.useRealTimers();
});

const held = (...tickets: string[]) =>
  tickets.map((ticket) => ({ ticket, symbol: `S${ticket}`, type: "buy", volume: 1, profit: 5 }));
const push = (...tickets: string[]) =>
  pushes.send({ connection_id: "Home", positions: held(...tickets) } as unknown as BridgePositionsEvent);
const ask = async () => {
  void askToCloseAll();
  await vi.advanceTimersByTimeAsync(100);
};
const confirm = async (waitMs = 4000) => {
  void closeAll(openNow(accountNewsNow(), BrokerStore.getState().connections).tradeable);
  await vi.advanceTimersByTimeAsync(waitMs);
};
const told = () => toast.list().map(({ title, text }) => [title, text].filter(Boolean).join("\n"));

test("the positions of all accounts are closed once each, and only after the question", async () => {
  push("1", "2");
  office = held("3");
  await ask();
  expect([CloseAllStore.getState().step, sent]).toEqual(["confirm", []]);
  // Confirm twice, as with a double click.
  void confirm(0);
  await confirm();
  expect(sent.sort()).toEqual(["1", "2", "3"]);
  expect(told()).toEqual(["3 position(s) closed. · via server"]);
});

test("the question says which positions of which accounts will be closed", async () => {
  push("1", "2");
  office = held("3");
  render(createElement(CloseAllPositionsDialog));
  await act(ask);
  const figures = screen.getAllByRole("definition").map(({ textContent }) => textContent);
  expect(figures.slice(0, -1)).toEqual(["3", "S3 · Office\nS1, S2 · Home"]);
});

test("the question names the accounts that the list of positions hides, for the list's link group", () => {
  push("1", "2");
  const warning = () => hiddenText(openNow(accountNewsNow(), BrokerStore.getState().connections).tradeable);
  ChartPositionsFilterStore.getState().setSichtbarGruppe("green", "Home", false);
  expect(warning()).toBe(null);
  SymbolGroupStore.getState().setPanelGroup("positions", "green");
  expect(warning()).toBe("2 of them in accounts that are hidden in the list of positions: Home.");
});

test("the closes of one press are stored together, before any of them is sent", async () => {
  const many = Array.from({ length: 100 }, (_, at) => `${at}`);
  push(...many);
  const storedAtSend: number[] = [];
  const stored = () => JSON.parse(localStorage.getItem(OpenCommandsStore.storageKey) ?? "{}").state?.commands ?? {};
  const write = vi.spyOn(localStorage, "setItem");
  onSend = () => storedAtSend.push(Object.keys(stored()).length);
  await ask();
  await confirm();
  expect(storedAtSend).toEqual(many.map(() => 100));
  expect(stored()).toEqual({});
  const written = write.mock.calls.filter(([key]) => key === OpenCommandsStore.storageKey);
  // One write before the first close is sent, and one after all answers.
  expect(written).toHaveLength(2);
});

test("if the bridge ends during many closes, the positions that are left show which close was carried out", async () => {
  const many = Array.from({ length: 50 }, (_, at) => `${at}`);
  push(...many);
  for (const ticket of many.slice(25))
    answers[ticket] = { ok: false, error: "bridge exited (code=null, signal=SIGKILL)" };
  await ask();
  await confirm();
  expect(told()).toEqual([expect.stringContaining("25/50 closed")]);
  push(...many.slice(26));
  expect(told()).toEqual([expect.stringContaining("26/50 closed")]);
});

test("if one account is disconnected, the others are closed, and the remaining positions are named", async () => {
  push("1", "2");
  office = held("3");
  answers = { 1: { ok: false, error: "not_connected" }, 2: { ok: false, error: "not_connected" } };
  await ask();
  await confirm();
  expect(told()).toEqual([
    "1/3 closed · via server\nNot closed: S1, S2 · Home: Bridge nicht verbunden\nClosed: S3 · Office",
  ]);
});

test("a close without an answer is unclear, and the next command closes the position again", async () => {
  push("1", "2");
  answers = { 1: { ok: false, error: "RPC timeout: method=trade" } };
  await ask();
  await confirm();
  expect(told()[0]).toMatch(/^1\/2 closed\nUnclear: S1 · Home: .*Timeout/);
  push("1");
  await ask();
  await confirm();
  expect(sent).toEqual(["1", "2", "1"]);
  expect(told()[0]).toMatch(/^0\/1 closed\nUnclear: S1 · Home: .*Timeout/);
  deals = [{ symbol: "S1", type: 1, entry: 1, volume: 1, time: Date.now() / 1000 }];
  push();
  await vi.advanceTimersByTimeAsync(100);
  expect(told()).toEqual(["1 position(s) closed."]);
});

test("a close that another computer has received but never reported doesn't block the next one", async () => {
  office = held("3");
  await vi.advanceTimersByTimeAsync(2000);
  isOfficeDeaf = true;
  await ask();
  await confirm(12_000);
  expect(told()[0]).toMatch(/^0\/1 closed\nUnclear: S3 · Office/);
  isOfficeDeaf = false;
  await ask();
  await confirm();
  expect([sent, told()]).toEqual([["3", "3"], ["1 position(s) closed. · via server"]]);
});

test("a close doesn't wait for a stop that is being moved, but for a partial close", async () => {
  push("1", "2");
  await ask();
  const half = later<void>();
  void whileFree({ account: "Home", ticket: "1" }, { action: "modify" }, () => new Promise(() => {}));
  void whileFree({ account: "Home", ticket: "2" }, { action: "part" }, () => half.promise);
  await confirm();
  expect(sent).toEqual(["1"]);
  half.settle();
  await vi.advanceTimersByTimeAsync(100);
  expect([sent, told()]).toEqual([["1", "2"], ["2 position(s) closed."]]);
});

test.each([
  ["after the user has confirmed", 1000],
  ["while the question still shows the old ticket", 0],
])(
  "on MetaTrader 4, the rest of a partly closed position is closed if it gets its new ticket %s",
  async (_, waitMs) => {
    BrokerStore.getState().setConnections([{ ...HOME, platform: "mt4" }]);
    const [whole, other] = held("1", "2").map((position) => ({ ...position, symbol: "EURUSD", openPrice: 1.1 }));
    const list = (...positions: object[]) =>
      pushes.send({ connection_id: "Home", positions } as unknown as BridgePositionsEvent);
    list({ ...whole, volume: 2 }, { ...other });
    await ask();
    const { tradeable } = openNow(accountNewsNow(), BrokerStore.getState().connections);
    const half = later<void>();
    void whileFree({ account: "Home", ticket: "1" }, { action: "part" }, () => half.promise);
    const close = async () => {
      void closeAll(tradeable);
      await vi.advanceTimersByTimeAsync(waitMs);
    };
    if (waitMs > 0) await close();
    list({ ...whole, ticket: "3" }, { ...other });
    if (waitMs === 0) await close();
    half.settle();
    await vi.advanceTimersByTimeAsync(100);
    expect([sent, told()]).toEqual([["2", "3"], ["2 position(s) closed."]]);
  },
);

test.each([[[2, 2, 1, 1]], [[2, 1, 1.5, 0.5]], [[1, 2, 0.5, 1.5]], [[2, 1, 0.1, 0.5]]])(
  "on MetaTrader 4, the rests of two positions with the same price are both closed: lots %j",
  async ([first, second, restOfFirst, restOfSecond]) => {
    BrokerStore.getState().setConnections([{ ...HOME, platform: "mt4" }]);
    const list = (volumes: Record<string, number | undefined>) => {
      const all = Object.entries(volumes).map(([ticket, volume]) => ({ ticket, volume }));
      const positions = all.map((each) => ({ ...each, symbol: "EURUSD", type: "buy", openPrice: 1.1 }));
      pushes.send({ connection_id: "Home", positions } as unknown as BridgePositionsEvent);
    };
    list({ 1: first, 2: second });
    await ask();
    const { tradeable } = openNow(accountNewsNow(), BrokerStore.getState().connections);
    list({ 3: restOfFirst, 4: restOfSecond });
    void closeAll(tradeable);
    await vi.advanceTimersByTimeAsync(100);
    expect([sent.sort(), told()]).toEqual([["3", "4"], ["2 position(s) closed."]]);
  },
);

test("on MetaTrader 5, a new position with the same price isn't taken for the rest of a closed one", async () => {
  const list = (ticket: string, volume: number) => {
    const positions = [{ ticket, symbol: "EURUSD", type: "buy", volume, openPrice: 1.1 }];
    pushes.send({ connection_id: "Home", positions } as unknown as BridgePositionsEvent);
  };
  list("1", 2);
  await ask();
  const { tradeable } = openNow(accountNewsNow(), BrokerStore.getState().connections);
  list("3", 1);
  void closeAll(tradeable);
  await vi.advanceTimersByTimeAsync(100);
  expect([sent, told()]).toEqual([[], ["0/1 closed\nAlready closed before: EURUSD · Home"]]);
});

test("on MetaTrader 4, a position isn't reported as closed if another program has closed a part of it", async () => {
  BrokerStore.getState().setConnections([{ ...HOME, platform: "mt4" }]);
  const list = (ticket: string, volume: number) => {
    const positions = [{ ticket, symbol: "EURUSD", type: "buy", volume, openPrice: 1.1 }];
    pushes.send({ connection_id: "Home", positions } as unknown as BridgePositionsEvent);
  };
  list("1", 2);
  answers = { 1: REFUSED };
  await ask();
  await confirm(100);
  list("3", 1);
  await vi.advanceTimersByTimeAsync(1000);
  expect(told()).toEqual(["0/1 closed\nNot closed: EURUSD · Home: Ungültige Anfrage"]);
});

test("a close that had to wait for a partial close isn't sent if the computer slept meanwhile", async () => {
  push("2");
  await ask();
  const half = later<void>();
  void whileFree({ account: "Home", ticket: "2" }, { action: "part" }, () => half.promise);
  await confirm();
  vi.setSystemTime(Date.now() + 3_600_000);
  half.settle();
  await vi.advanceTimersByTimeAsync(100);
  expect([sent, told()]).toEqual([[], [expect.stringContaining("nothing was sent")]]);
});

test("a late outcome of an earlier command doesn't hide the positions that are still open", async () => {
  push("1");
  answers = { 1: { ok: false, error: "RPC timeout: method=trade" }, 2: REFUSED };
  await ask();
  await confirm();
  push("1", "2");
  await ask();
  await confirm();
  push("2");
  await vi.advanceTimersByTimeAsync(100);
  expect(told()).toEqual(["1/2 closed\nNot closed: S2 · Home: Ungültige Anfrage\nClosed: S1 · Home"]);
});

test("a position that was closed only in part is named, and the next command closes the rest", async () => {
  push("1");
  answers = { 1: { ok: true, result: { success: false, error: "retcode_10010" } } };
  await ask();
  await confirm();
  const rest = { ...held("1")[0], volume: 0.4 };
  pushes.send({ connection_id: "Home", positions: [rest] } as unknown as BridgePositionsEvent);
  await vi.advanceTimersByTimeAsync(100);
  expect(told()).toEqual(["0/1 closed\nNot closed: S1 · Home: Nur teilweise ausgeführt"]);
  answers = {};
  await ask();
  await confirm();
  expect([sent, told()]).toEqual([["1", "1"], ["1 position(s) closed."]]);
});

test("an account that has sent no data since the start is named", async () => {
  BrokerStore.getState().setConnections([HOME, OFFICE, account("Attic", true)]);
  push("1");
  office = held("3");
  await ask();
  expect(openNow(accountNewsNow(), BrokerStore.getState().connections).silent).toEqual(["Attic"]);
});

test("a position that was closed elsewhere doesn't count as failed, but a refused close does", async () => {
  push("1", "2");
  answers = { 1: REFUSED, 2: REFUSED };
  await ask();
  const closing = confirm();
  push("2");
  await closing;
  expect(told()).toEqual(["0/2 closed\nNot closed: S2 · Home: Ungültige Anfrage\nAlready closed before: S1 · Home"]);
});

test("if an account leaves the list after the question, its position is closed through the server", async () => {
  push("1");
  await ask();
  const { tradeable } = openNow(accountNewsNow(), [HOME]);
  BrokerStore.getState().setConnections([OFFICE]);
  void closeAll(tradeable);
  await vi.advanceTimersByTimeAsync(3000);
  expect(server.asked).toContain("POST /api/bridge/close-position");
  expect(sent).toEqual(["1"]);
});

test("a position that another command is already closing is skipped", async () => {
  push("1", "2");
  await ask();
  void whileFree({ account: "Home", ticket: "1" }, { action: "close" }, () => new Promise(() => {}));
  await confirm();
  expect(sent).toEqual(["2"]);
  expect(told()[0]).toContain("Not closed: S1 · Home");
});

test("just after the start, the question waits until the accounts are known", async () => {
  office = held("3");
  BrokerStore.getState().setConnections([]);
  ServerAccountsStore.setState({ known: "coming" });
  await ask();
  expect([CloseAllStore.getState().step, told()]).toEqual(["loading", []]);
  BrokerStore.getState().setConnections([OFFICE]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(CloseAllStore.getState().step).toBe("confirm");
});

test("'no open positions' is shown only if every account has confirmed it", async () => {
  push();
  await ask();
  expect(told()).toEqual(["No open positions to close."]);
  installHost({ api: { fetch: async () => ({ status: 502, ok: false }) } });
  await vi.advanceTimersByTimeAsync(20_000);
  await ask();
  await vi.advanceTimersByTimeAsync(5000);
  expect(told()[0]).toMatch(/No current data from .*Home.* more may be open there/);
});

test("fifty closes through the server ask for their results no more often than a single one", async () => {
  office = held(...Array.from({ length: 50 }, (_, at) => String(at)));
  await ask();
  await vi.advanceTimersByTimeAsync(2000);
  const { tradeable } = openNow(accountNewsNow(), [OFFICE]);
  expect(tradeable).toHaveLength(50);
  void closeAll(tradeable);
  await vi.advanceTimersByTimeAsync(2000);
  expect(server.asked.filter((route) => route.includes("results")).length).toBeLessThan(6);
  expect(told()).toEqual(["50 position(s) closed. · via server"]);
});
