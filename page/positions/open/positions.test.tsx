import { act, cleanup, fireEvent, render, renderHook, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type {
  ApiFetchRequest,
  BridgeCallResult,
  BridgePositionsEvent,
  MtTradeCommand,
  Tick,
} from "../../../src/page-api/types";
import { ChartPositionsFilterStore } from "../../chart/positions-filter-store";
import { ServerAccountsStore } from "../../state/accounts/accounts-known";
import { setBridgeDataEnabled } from "../../state/accounts/bridge-data";
import { BrokerStore } from "../../state/accounts/broker-store";
import { withPolledPositions } from "../../state/accounts/mt-positions";
import { placeholderSymbol } from "../../state/accounts/symbols/read-symbols";
import { SymbolListsStore } from "../../state/accounts/symbols/symbol-lists";
import { installHost, later, pushChannel } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { steadyNow } from "../../state/when";
import { t } from "../../texts";
import { CommandsStore } from "../../trading/commands/running-commands";
import type { ChartMtPosition } from "../../trading/metatrader/chart/chart-mt-position";
import { useChartMtPositions } from "../../trading/metatrader/chart/use-chart-mt-positions";
import { OpenCommandsStore } from "../../trading/metatrader/sending/open-commands";
import { PartClosesStore } from "../../trading/metatrader/sending/part-closes";
import { toast } from "../../ui";
import { PositionsPanel } from "./PositionsPanel";
import { ProfitSums } from "./ProfitSums";
import { PositionBook } from "./position-book";
import { breakEvenStop, halfOf, partialLot, profitStop, roundToVolumeStep } from "./position-rules";

const position = (ticket: string, more: object = {}) => ({
  ticket,
  symbol: "EURUSD",
  type: "buy",
  volume: 1,
  openPrice: 1.1,
  currentPrice: 1.101,
  profit: 100,
  ...more,
});
const dataOf = (connections: Record<string, object[]>) => ({
  connected: true,
  connections: Object.entries(connections).map(([connectionId, positions]) => ({
    connectionId,
    broker: `Broker ${connectionId}`,
    positions: positions as Record<string, unknown>[],
  })),
});

/** Returns the positions as the terminal stores them after an answer of the server. */
const toldOf = (connections: Record<string, object[]>) =>
  withPolledPositions(new Map(), dataOf(connections).connections, steadyNow());

test("a buy shows the bid and a sell the ask, and the profit follows the price once two lists have arrived", () => {
  const book = new PositionBook();
  const tick = (bid: number, ask: number) =>
    book.takeTick({ connection_id: "A", symbol: "EURUSD", bid, ask, time: 1 } satisfies Tick);
  const shown = () => book.priced().map(({ currentPrice, profit }) => [currentPrice, profit && Math.round(profit)]);
  const sale = position("2", { type: "sell", profit: -100 });
  book.take(toldOf({ A: [position("1"), sale] }));
  expect(tick(0, 1.2)).toBe(false);
  expect(tick(1.102, 1.1022)).toBe(true);
  // After one list, it isn't known yet how the profit depends on the price. So the profit doesn't change.
  expect(shown()).toEqual([
    [1.102, 100],
    [1.1022, -100],
  ]);
  const moved = [position("1", { currentPrice: 1.102, profit: 200 }), { ...sale, currentPrice: 1.102, profit: -200 }];
  book.take(toldOf({ A: moved }));
  tick(1.103, 1.103);
  expect(shown()).toEqual([
    [1.103, 300],
    [1.103, -300],
  ]);
  // Half of the position was closed, so the smaller profit says nothing about how the profit depends on the price.
  book.take(toldOf({ A: [position("1", { volume: 0.5, currentPrice: 1.10203, profit: 101 })] }));
  expect(shown()).toEqual([[1.103, 101]]);
});

test("after the computer slept, a position shows the price of its new list and not that of an old tick", () => {
  vi.setSystemTime(0);
  const book = new PositionBook();
  const price = () => book.priced()[0]?.currentPrice;
  book.take(toldOf({ A: [position("1")] }));
  book.takeTick({ connection_id: "A", symbol: "EURUSD", bid: 1.102, ask: 1.102, time: 1 });
  vi.setSystemTime(5000);
  book.take(toldOf({ A: [position("1")] }));
  expect(price()).toBe(1.102);
  vi.setSystemTime(7_200_000);
  book.take(toldOf({ A: [position("1", { currentPrice: 1.109, profit: 900 })] }));
  expect(price()).toBe(1.109);
});

test("a new position doesn't get an old price that the symbol had when its last position was closed", () => {
  const book = new PositionBook();
  book.take(toldOf({ A: [position("1")] }));
  book.takeTick({ connection_id: "A", symbol: "EURUSD", bid: 1.102, ask: 1.102, time: 1 });
  book.take(toldOf({ A: [] }));
  book.take(toldOf({ A: [position("2", { currentPrice: 1.099, profit: -100 })] }));
  expect(book.priced()[0]).toMatchObject({ currentPrice: 1.099, profit: -100 });
});

test("the profit is calculated from the largest known price change, because rounding distorts small ones", () => {
  const book = new PositionBook();
  const lists = [
    { currentPrice: 2600, profit: 0 },
    { currentPrice: 2610, profit: 87.6 },
    { currentPrice: 2610.03, profit: 87.87 },
  ];
  for (const told of lists) book.take(toldOf({ A: [position("1", told)] }));
  book.takeTick({ connection_id: "A", symbol: "EURUSD", bid: 2625.03, ask: 2625.3, time: 1 });
  expect(book.priced()[0]?.profit).toBeCloseTo(219.27, 2);
});

test("profits in dollars and yen aren't added up, outdated sums are greyed out, and missing values are named", () => {
  const yen = { connectionId: "A", symbol: "USDJPY", currency: "JPY", profit: -15_000 };
  const dollars = { connectionId: "B", symbol: "XAUUSD", currency: "USD", profit: 90 };
  const rows = [yen, dollars, yen, { ...dollars, symbol: "US30", profit: null }];
  const { container } = render(<ProfitSums rows={rows} missing={["Nordwind"]} old={[yen]} />);
  expect(container.textContent).toBe("−30'000.00 JPY · +90.00 USD ohne Nordwind, US30");
  expect([...container.querySelectorAll("b")].map(({ className }) => className.includes("old"))).toEqual([true, false]);
});

test("the profits of two accounts aren't added up while their currencies are unknown", () => {
  const rows = ["A", "A", "B"].map((connectionId) => ({ connectionId, symbol: "EURUSD", currency: null, profit: 10 }));
  const { container } = render(<ProfitSums rows={rows} missing={[]} />);
  expect(container.textContent?.trim()).toMatch(/^\+20\.00 +· \+10\.00$/);
});

test("the rows keep their order when the accounts or positions are listed in another order", () => {
  const book = new PositionBook();
  book.take(toldOf({ A: [position("1")], B: [position("2")] }));
  book.take(toldOf({ B: [position("2")], A: [position("3"), position("1", { volume: 2 })] }));
  expect(book.priced().map(({ ticket, volume }) => [ticket, volume])).toEqual([
    ["1", 2],
    ["2", 1],
    ["3", 1],
  ]);
  const [first] = book.priced();
  book.take(toldOf({ A: [position("1", { volume: 2 })] }));
  expect(book.priced()[0]).toBe(first);
});

const TERMS = {
  digits: 5,
  priceStep: 0,
  pip: 0.0001,
  stopDistance: 0.0008,
  volumeMin: 0.01,
  volumeStep: 0.01,
  volumeMax: 0,
  likelyStep: 0.01,
};

test("a stop at the entry price or in profit respects the broker's minimum distance and price steps", () => {
  expect(breakEvenStop(1, 1.1, 1.101, TERMS)).toEqual({ sl: 1.1 });
  expect(breakEvenStop(-1, 1.1, 1.099, TERMS)).toEqual({ sl: 1.1 });
  expect(breakEvenStop(1, 1.1, 1.1, TERMS)).toEqual({ fault: "positions.beInLoss" });
  expect(breakEvenStop(1, 1.1, 1.1005, TERMS)).toEqual({ fault: "positions.beTooClose" });
  expect(profitStop(1, 1.1, 1.101, TERMS)).toEqual({ sl: 1.1002 });
  expect(profitStop(-1, 1.1, 1.09, TERMS)).toEqual({ sl: 1.095 });
  expect(profitStop(1, 1.1, 1.101, { ...TERMS, stopDistance: 0.0012 })).toEqual({
    fault: "positions.slProfitTooClose",
  });
  // Halfway is too near to the current price, and the nearest allowed price must be rounded to a price step.
  const coarse = { ...TERMS, digits: 2, priceStep: 0.25, stopDistance: 0.9 };
  expect(profitStop(1, 100, 101.5, coarse)).toEqual({ sl: 100.5 });
  expect(profitStop(-1, 101.5, 100, coarse)).toEqual({ sl: 101 });
  expect(breakEvenStop(1, 100.1, 102, coarse)).toEqual({ sl: 100 });
  // The entry price is an average between two price steps, and halfway is rounded to the current price.
  const atMarket = { ...coarse, stopDistance: 0 };
  expect(profitStop(1, 100.1, 100.25, atMarket)).toEqual({ fault: "positions.slProfitTooClose" });
});

test("the lots of a partial close are rounded to the broker's steps and are less than the whole position", () => {
  expect([0.03, 0.01, 1, null].map((volume) => halfOf(volume))).toEqual(["0.02", "0.01", "0.50", "0.01"]);
  // Some brokers trade in steps of 0.001 lots.
  expect([0.005, 0.012, 0.2].map((volume) => halfOf(volume, 0.001))).toEqual(["0.003", "0.006", "0.10"]);
  expect([roundToVolumeStep(0.123, 0.01), roundToVolumeStep(0.3, 0.1), roundToVolumeStep(0.123, 0)]).toEqual([
    0.12, 0.3, 0.123,
  ]);
  expect(partialLot(0.123, 1, TERMS)).toEqual({ lot: 0.12 });
  expect(partialLot(1, 1, TERMS)).toEqual({ fault: "positions.partialTooLarge" });
  expect(partialLot(0.004, 1, TERMS)).toEqual({ fault: "positions.partialInvalid" });
  expect(partialLot(0.5, 3, { volumeStep: 0.1, volumeMin: 1 })).toEqual({
    fault: "positions.partialBelowMin",
    values: { min: 1 },
  });
  expect(partialLot(0.05, 0.3, { volumeStep: 0.1, volumeMin: 0.1 })).toMatchObject({
    fault: "positions.partialBelowMin",
  });
});

const commands: MtTradeCommand[] = [];
/** Returns the server's answer, or null if the request fails. */
let answers: () => object | null;
let answer: () => BridgeCallResult | Promise<BridgeCallResult>;
let held: object[];
let symbolsAnswer: BridgeCallResult | Promise<BridgeCallResult>;
let answered: Promise<unknown>;
const subscribed: (readonly string[])[] = [];

beforeEach(() => {
  ServerAccountsStore.setState({ known: "known" });
  vi.useFakeTimers();
  // Simulate a user at the mouse, because the screen is updated less often while nobody uses the terminal.
  window.dispatchEvent(new Event("pointermove"));
  commands.length = 0;
  subscribed.length = 0;
  answered = Promise.resolve();
  answer = () => ({ ok: true, result: { success: true, message: "" } });
  held = [position("1"), position("2", { symbol: "AUDUSD" })];
  answers = () => dataOf({ A: held });
  symbolsAnswer = { ok: true, result: { symbols: [{ ...placeholderSymbol("EURUSD"), digits: 5, volume_step: 0.01 }] } };
  installHost({
    api: {
      fetch: async (_: ApiFetchRequest) => {
        await answered;
        const data = answers();
        return data ? { status: 200, ok: true, data } : { status: 500, ok: false };
      },
    },
    bridge: {
      onTick: pushChannel<Tick>().on,
      subscribeTicks: async ({ symbols }) => {
        subscribed.push(symbols);
        return { ok: true, result: {} };
      },
      symbols: async () => symbolsAnswer,
      trade: async (command) => {
        commands.push(command);
        return answer();
      },
    },
  });
  setBridgeDataEnabled(true);
  const local = { id: "A", platform: "mt5", label: "A", broker: "A", state: "connected", enabled: true, local: true };
  BrokerStore.getState().setConnections([local]);
});
afterEach(() => {
  cleanup();
  setBridgeDataEnabled(false);
  BrokerStore.getState().resetBrokerAuswahl();
  CommandsStore.setState(CommandsStore.getInitialState());
  OpenCommandsStore.setState({ commands: {} });
  PartClosesStore.setState({ before: new Map() });
  ChartPositionsFilterStore.getState().alleSichtbarGruppe("blue");
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.useRealTimers();
});

const settle = (ms = 600) => act(() => vi.advanceTimersByTimeAsync(ms));
/** Presses the button of a row whose name begins with `label`. The name of the position follows. */
const press = (label: string, row = 0) =>
  fireEvent.click(screen.getAllByRole("button", { name: (name) => name.startsWith(label) })[row] as HTMLElement);

test("a partial close sends half of the lots, and a full close sends no lots", async () => {
  render(<PositionsPanel />);
  await settle();
  press("½");
  const lot = screen.getByRole<HTMLInputElement>("textbox", { name: "Teil-Lot" });
  // The suggestion is selected, so that the user can type other lots at once.
  expect([lot.value, lot.selectionStart, lot.selectionEnd]).toEqual(["0.50", 0, 4]);
  press("Teilschluss mit diesem Lot-Wert ausführen");
  await settle();
  expect(commands).toMatchObject([{ action: "close", ticket: "1", volume: 0.5 }]);
  press("Schliessen");
  await settle();
  expect(commands.slice(1)).toEqual([expect.objectContaining({ action: "close", ticket: "1" })]);
  expect(commands[1]).not.toHaveProperty("volume");
});

test("a second press on the row of a position that was just closed sends nothing and shows no error", async () => {
  render(<PositionsPanel />);
  await settle();
  answer = () => ({ ok: true, result: { success: commands.length === 1, error: "position not found" } });
  // Press just after the table was redrawn, so that the second press still finds the closed position's row.
  held = [position("1", { profit: 90 })];
  await settle(1410);
  press("Schliessen");
  await act(async () => {
    for (let turn = 0; turn < 50; turn++) await Promise.resolve();
  });
  press("Schliessen");
  await settle();
  expect(commands).toHaveLength(1);
  expect(toast.list()).toMatchObject([{ tone: "success" }]);
});

test("after a close, the message says which position was closed, and not only its ticket", async () => {
  render(<PositionsPanel />);
  await settle();
  press("Schliessen", 1);
  await settle();
  expect(toast.list()).toMatchObject([{ tone: "success", text: "Buy 1.00 AUDUSD: Position 2 geschlossen" }]);
});

test("the error of a failed close disappears once the position was closed in another way", async () => {
  render(<PositionsPanel />);
  await settle();
  answer = () => ({ ok: true, result: { success: false, error: "retcode_10018" } });
  press("Schliessen");
  await settle();
  expect(toast.list()).toMatchObject([{ tone: "error", duration: null }]);
  held = [held[1] as object];
  await settle(4000);
  expect(toast.list()).toMatchObject([{ tone: "success", text: "Buy 1.00 EURUSD: Position 1 geschlossen" }]);
});

test("the error of a failed close stays when another account's position with the same ticket is closed", async () => {
  const [first] = BrokerStore.getState().connections;
  BrokerStore.getState().setConnections([first, { ...first, id: "B", label: "B", broker: "B" }] as Connection[]);
  answers = () => dataOf({ A: [position("1")], B: [position("1")] });
  render(<PositionsPanel />);
  await settle();
  answer = () => ({ ok: true, result: { success: false, error: "retcode_10018" } });
  press("Schliessen");
  await settle();
  answer = () => ({ ok: true, result: { success: true } });
  press("Schliessen", 1);
  await settle();
  expect(commands.map((command) => command.connection_id)).toEqual(["A", "B"]);
  expect(toast.list()).toMatchObject([{ text: expect.stringContaining("Markt geschlossen") }, { tone: "success" }]);
});

test.each([
  ["BE", 1.1005],
  ["SL+", 1.1008],
])("%s doesn't move a stop that already secures more", async (button, sl) => {
  held = [position("1", { currentPrice: 1.101, profit: 100, sl })];
  render(<PositionsPanel />);
  await settle();
  press(button);
  await settle();
  expect(commands).toEqual([]);
  expect(toast.list()).toMatchObject([{ text: expect.stringContaining(`liegt schon bei ${sl}0`) }]);
  // Some accounts report a stop of 0 for a position without a stop.
  held = [position("1", { type: "sell", openPrice: 1.101, currentPrice: 1.099, profit: 100, sl: 0 })];
  await settle(4000);
  press(button);
  await settle();
  expect(commands).toMatchObject([{ action: "modify" }]);
});

test("after a partial close, the next one must wait until the list shows the smaller position", async () => {
  render(<PositionsPanel />);
  await settle();
  const half = () => screen.getAllByRole<HTMLButtonElement>("button", { name: /^½/ })[0];
  const lot = () => screen.getByRole<HTMLInputElement>("textbox", { name: "Teil-Lot" });
  press("½");
  fireEvent.keyDown(lot(), { key: "Enter" });
  await settle(3000);
  expect(half()?.disabled).toBe(true);
  held = [position("1", { volume: 0.5 })];
  await settle(3000);
  // The user has only pressed keys, so the button must get the focus. Otherwise, keyboard users lose their place.
  expect(document.activeElement).toBe(half());
  press("½");
  expect(lot().value).toBe("0.25");
  // The broker refuses this partial close, so the user can try again at once.
  answer = () => ({ ok: true, result: { success: false, error: "retcode_10004" } });
  press("Teilschluss mit diesem Lot-Wert ausführen");
  await settle();
  press("Teilschluss mit diesem Lot-Wert ausführen");
  await settle();
  expect(commands.map(({ volume }) => volume)).toEqual([0.5, 0.25, 0.25]);
});

test("on MetaTrader 4, the rest of a partly closed position keeps its row, and is closed by its new ticket", async () => {
  const [account] = BrokerStore.getState().connections as [Connection];
  BrokerStore.getState().setConnections([{ ...account, platform: "mt4" }]);
  render(<PositionsPanel />);
  await settle();
  press("½");
  press("Teilschluss mit diesem Lot-Wert ausführen");
  await settle();
  // The account still lists the old ticket, and the broker would refuse to close it. So only the other row has a button.
  expect(screen.getAllByRole("button", { name: /^Schliessen/ })).toHaveLength(1);
  // Meanwhile, the user begins to close a part of the other position.
  press("½");
  held = [held[1] as object, position("3", { volume: 0.5 })];
  await settle(3000);
  press("Abbrechen — nichts wird geschlossen");
  press("Schliessen");
  await settle();
  expect(commands.map(({ ticket }) => ticket)).toEqual(["1", "3"]);
});

test("on MetaTrader 4, the error of a failed close stays when the rest of the position gets its new ticket", async () => {
  const [account] = BrokerStore.getState().connections as [Connection];
  BrokerStore.getState().setConnections([{ ...account, platform: "mt4" }]);
  render(<PositionsPanel />);
  await settle();
  press("½");
  press("Teilschluss mit diesem Lot-Wert ausführen");
  // The account's list is so late that the buttons no longer wait for it.
  await settle(5000);
  answer = () => ({ ok: true, result: { success: false, error: "retcode_10013" } });
  press("Schliessen");
  await settle();
  held = [held[1] as object, position("3", { volume: 0.5 })];
  await settle(4000);
  expect(toast.list()).toMatchObject([{ tone: "error" }]);
});

test.each(["after", "before"])(
  "on MetaTrader 4, the error of a failed close stays if another program closed a part just %s the broker's answer",
  async (when) => {
    const [account] = BrokerStore.getState().connections as [Connection];
    BrokerStore.getState().setConnections([{ ...account, platform: "mt4" }]);
    render(<PositionsPanel />);
    await settle();
    const refusal = later<BridgeCallResult>();
    answer = () => refusal.promise;
    const refuse = () => refusal.settle({ ok: true, result: { success: false, error: "retcode_4108" } });
    press("Schliessen");
    await settle(100);
    if (when === "after") refuse();
    held = [held[1] as object, position("3", { volume: 0.5 })];
    await settle(4000);
    refuse();
    await settle();
    expect(toast.list()).toMatchObject([{ tone: "error" }]);
  },
);

test("on MetaTrader 4, a close without an answer doesn't count as carried out while a rest is open", async () => {
  const [account] = BrokerStore.getState().connections as [Connection];
  BrokerStore.getState().setConnections([{ ...account, platform: "mt4" }]);
  render(<PositionsPanel />);
  await settle();
  answer = () => ({ ok: false, error: "RPC timeout: method=trade" });
  press("Schliessen");
  await settle();
  held = [held[1] as object, position("3", { volume: 0.5 })];
  await settle(4000);
  expect(toast.list()).toMatchObject([{ tone: "error" }]);
  held = [held[0] as object];
  await settle(4000);
  expect(toast.list()).toMatchObject([{ tone: "success" }]);
});

test.each(["by mouse", "by Enter"])(
  "after a press on ½ with the mouse and a partial close %s, accidental key presses can't close another part",
  async (way) => {
    render(<PositionsPanel />);
    await settle();
    fireEvent.click(screen.getAllByRole("button", { name: /^½/ })[0] as Element, { detail: 1 });
    const lot = screen.getByRole("textbox", { name: "Teil-Lot" });
    fireEvent.keyDown(lot, { key: way === "by Enter" ? "Enter" : "5" });
    if (way === "by mouse") {
      fireEvent.pointerDown(screen.getByRole("button", { name: "Teilschluss mit diesem Lot-Wert ausführen" }));
      press("Teilschluss mit diesem Lot-Wert ausführen");
    }
    held = [position("1", { volume: 0.5 })];
    await settle(6000);
    expect(screen.getAllByRole<HTMLButtonElement>("button", { name: /^½/ })[0]?.disabled).toBe(false);
    expect(document.activeElement).toBe(document.body);
  },
);

test("after a partial close was filled only in part, the next one asks first, but a full close doesn't", async () => {
  render(<PositionsPanel />);
  await settle();
  answer = () => ({ ok: true, result: { success: false, error: "retcode_10010" } });
  for (const asked of [false, true]) {
    press("½");
    press("Teilschluss mit diesem Lot-Wert ausführen");
    held = [position("1", { volume: 0.8 })];
    await settle(4000);
    expect(screen.queryByRole("button", { name: "Trotzdem senden" }) !== null).toBe(asked);
    expect(commands).toMatchObject([{ volume: 0.5 }]);
  }
  answer = () => ({ ok: true, result: { success: true } });
  press("Abbrechen — nichts wird geschlossen");
  press("Schliessen");
  await settle();
  expect(commands.slice(1)).toEqual([expect.not.objectContaining({ volume: expect.anything() })]);
});

test("if the outcome of a partial close is unclear, the lot field closes, so a second press can't repeat it", async () => {
  render(<PositionsPanel />);
  await settle();
  answer = () => ({ ok: false, error: "RPC timeout: method=trade" });
  press("½");
  fireEvent.change(screen.getByRole("textbox", { name: "Teil-Lot" }), { target: { value: "0.20" } });
  press("Teilschluss mit diesem Lot-Wert ausführen");
  await settle();
  expect(screen.queryByRole("textbox", { name: "Teil-Lot" })).toBeNull();
  expect(commands).toMatchObject([{ volume: 0.2 }]);
});

test("the typed lots of a partial close aren't rounded to the volume step of another account", async () => {
  held = [position("1", { volume: 0.5 })];
  symbolsAnswer = { ok: true, result: { symbols: [placeholderSymbol("EURUSD")] } };
  render(<PositionsPanel />);
  await settle();
  const strict = { ...placeholderSymbol("EURUSD"), volume_min: 0.1, volume_step: 0.1 };
  SymbolListsStore.setState(({ lists }) => ({
    lists: new Map(lists).set("B", { symbols: [strict], truncated: false, error: null }),
  }));
  press("½");
  fireEvent.change(screen.getByRole("textbox", { name: "Teil-Lot" }), { target: { value: "0.25" } });
  press("Teilschluss mit diesem Lot-Wert ausführen");
  await settle();
  expect(commands).toMatchObject([{ ticket: "1", volume: 0.25 }]);
});

test("the arrow keys change the lots of a partial close by the symbol's volume step", async () => {
  held = [position("1", { volume: 0.005 })];
  const fine = { ...placeholderSymbol("EURUSD"), volume_min: 0.001, volume_step: 0.001 };
  symbolsAnswer = { ok: true, result: { symbols: [fine] } };
  SymbolListsStore.setState({ lists: new Map([["A", { symbols: [fine], truncated: false, error: null }]]) });
  render(<PositionsPanel />);
  await settle();
  press("½");
  fireEvent.keyDown(screen.getByRole("textbox", { name: "Teil-Lot" }), { key: "ArrowUp" });
  press("Teilschluss mit diesem Lot-Wert ausführen");
  await settle();
  expect(commands).toMatchObject([{ ticket: "1", volume: 0.004 }]);
});

test("a partial close of 1.000 shares is refused, because it can mean one or a thousand", async () => {
  held = [position("1", { volume: 3000 })];
  const share = { ...placeholderSymbol("EURUSD"), volume_min: 1, volume_step: 1 };
  symbolsAnswer = { ok: true, result: { symbols: [share] } };
  SymbolListsStore.setState({ lists: new Map([["A", { symbols: [share], truncated: false, error: null }]]) });
  render(<PositionsPanel />);
  await settle();
  press("½");
  const lot = screen.getByRole("textbox", { name: "Teil-Lot" });
  for (const typed of ["1.000", "1000"]) {
    fireEvent.change(lot, { target: { value: typed } });
    fireEvent.keyDown(lot, { key: "Enter" });
    await settle();
  }
  expect(commands).toMatchObject([{ volume: 1000 }]);
});

test("a stop is shown with all its decimals, even if prices of the symbol usually have fewer", async () => {
  const prices = { openPrice: 31.2406667, currentPrice: 31.243, sl: 30.125 };
  held = [position("1", { symbol: "XAGUSD", ...prices })];
  render(<PositionsPanel />);
  await settle();
  expect(screen.getAllByRole("row")[1]?.textContent).toMatch(/31\.241.*31\.243.*30\.125/);
});

test("break-even for a cheap coin keeps all decimals of the entry price", async () => {
  held = [position("1", { symbol: "XRPUSD", type: "sell", openPrice: 0.5163, currentPrice: 0.4127 })];
  symbolsAnswer = { ok: true, result: { symbols: [placeholderSymbol("XRPUSD")] } };
  render(<PositionsPanel />);
  await settle();
  press("BE");
  await settle();
  expect(commands).toMatchObject([{ action: "modify", sl: 0.5163 }]);
});

test.each([
  [0.3, 0.1],
  [0.5, 0.2],
  [0.1, 0.05],
])("half of %f lots of an index is rounded down to the usual step, unless that would be 0", async (volume, sent) => {
  held = [position("1", { symbol: "US30", volume })];
  symbolsAnswer = { ok: true, result: { symbols: [placeholderSymbol("US30")] } };
  render(<PositionsPanel />);
  await settle();
  press("½");
  press("Teilschluss mit diesem Lot-Wert ausführen");
  await settle();
  expect(commands).toMatchObject([{ action: "close", volume: sent }]);
});

/** Actions that must load the symbol's rules before they can send a command. */
const LOOKED_UP: Record<string, () => unknown> = {
  "a partial close": () => {
    press("½");
    press("Teilschluss mit diesem Lot-Wert ausführen");
  },
  "a stop at the entry price": () => press("BE"),
  "a stop in profit": () => press("SL+"),
  "a dragged stop": () => {
    dragStop();
    vi.setSystemTime(Date.now() + 3_600_000);
  },
};

function dragStop() {
  const barsRef = { current: [] };
  const chart = renderHook(() => useChartMtPositions({ panelId: "chart", symbol: "EURUSD", barsRef, t })).result;
  const [shown] = chart.current.posList;
  void chart.current.handlePositionDragEnd(shown as ChartMtPosition, "sl", 1.09);
}

test.each(Object.entries(LOOKED_UP))(
  "%s isn't sent if the symbol's rules arrive long after the press",
  async (_, send) => {
    const slow = later<BridgeCallResult>();
    const list = symbolsAnswer;
    symbolsAnswer = slow.promise;
    render(<PositionsPanel />);
    await settle();
    send();
    await settle(20_000);
    slow.settle(await list);
    await settle();
    expect([commands, toast.list().map(({ text }) => text)]).toEqual([[], [t("trade.tooLate")]]);
  },
);

test("a dragged stop is sent after a few seconds, even if the symbol list doesn't arrive", async () => {
  symbolsAnswer = later<BridgeCallResult>().promise;
  render(<PositionsPanel />);
  await settle();
  dragStop();
  await settle(4000);
  expect(commands).toMatchObject([{ action: "modify", ticket: "1", sl: 1.09 }]);
});

test("a running partial close blocks other panels, and its unclear outcome is shown even without its panel", async () => {
  const slow = later<BridgeCallResult>();
  answer = () => slow.promise;
  const { unmount } = render(<PositionsPanel />);
  await settle();
  press("½");
  press("Teilschluss mit diesem Lot-Wert ausführen");
  await settle();
  unmount();
  render(<PositionsPanel panelId="positions-2" />);
  await settle();
  expect(screen.getAllByRole<HTMLButtonElement>("button", { name: /^½/ }).map(({ disabled }) => disabled)).toEqual([
    true,
    false,
  ]);
  slow.settle({ ok: false, error: "RPC timeout: method=trade" });
  await settle();
  expect(commands).toHaveLength(1);
  expect(toast.list()).toMatchObject([
    { text: "Schliessen · Buy 0.50 EURUSD · A: Timeout — keine Bestätigung, bitte Position prüfen", duration: null },
  ]);
  // Two partial closes of 0.5 lots would close the whole position, so the user is asked before the second one.
  press("½");
  press("Teilschluss mit diesem Lot-Wert ausführen");
  await settle();
  expect(commands).toHaveLength(1);
  press("Trotzdem senden");
  await settle();
  expect(commands.map(({ volume }) => volume)).toEqual([0.5, 0.5]);
});

test("while the table's partial close is running, the chart's close button sends nothing and says why", async () => {
  const slow = later<BridgeCallResult>();
  answer = () => slow.promise;
  render(<PositionsPanel />);
  const barsRef = { current: [] };
  const chart = renderHook(() => useChartMtPositions({ panelId: "chart", symbol: "EURUSD", barsRef, t })).result;
  await settle();
  press("½");
  press("Teilschluss mit diesem Lot-Wert ausführen");
  await settle();
  const [shown] = chart.current.posList;
  await act(() => chart.current.handlePositionClose(shown as ChartMtPosition));
  expect(commands).toHaveLength(1);
  expect(chart.current.posModFeedback).toEqual({ ok: false, text: t("chart.posBusy") });

  slow.settle({ ok: true, result: { success: true } });
  await settle();
  // After a close on the chart, the table's row disappears at once, before the account sends a new list.
  await act(() => chart.current.handlePositionClose(shown as ChartMtPosition));
  expect([chart.current.posList, screen.queryByText("EURUSD")]).toEqual([[], null]);
  expect(commands.map(({ volume }) => volume)).toEqual([0.5, undefined]);
});

test("a close doesn't wait for a stop that is being moved, and the stop's answer doesn't restore the position", async () => {
  const slow = later<BridgeCallResult>();
  answer = () => (commands.at(-1)?.action === "modify" ? slow.promise : { ok: true, result: { success: true } });
  render(<PositionsPanel />);
  await settle();
  press("BE");
  await settle();
  press("Schliessen");
  await settle();
  expect(commands.map(({ action, ticket }) => [action, ticket])).toEqual([
    ["modify", "1"],
    ["close", "1"],
  ]);
  slow.settle({ ok: true, result: { success: true } });
  await settle(100);
  expect(screen.queryByText("EURUSD")).toBeNull();
});

test("an answer that arrives after the panel was closed subscribes to no prices", async () => {
  const { unmount } = render(<PositionsPanel />);
  await settle();
  expect(subscribed).toEqual([["AUDUSD", "EURUSD"]]);
  const slow = later<void>();
  answered = slow.promise;
  press("Schliessen");
  await settle();
  unmount();
  slow.settle();
  await settle();
  expect(subscribed.at(-1)).toEqual([]);
});

test("no stop is sent without the account's symbol list, and the next press loads the list again", async () => {
  const known = symbolsAnswer;
  symbolsAnswer = { ok: false, error: "not_connected" };
  render(<PositionsPanel />);
  await settle();
  press("BE");
  await settle();
  expect(screen.getByText(/Symbol-Infos nicht verfügbar/)).toBeTruthy();
  symbolsAnswer = known;
  press("BE");
  await settle();
  expect(commands).toMatchObject([{ action: "modify", ticket: "1", sl: 1.1 }]);
});

test("the positions of two accounts have headings, and the profits are added up by currency", async () => {
  const inEuro = { account: { currency: "EUR" } };
  answers = () => {
    const data = dataOf({ Far: [position("1", { profit: -20 }), position("2")], A: [position("3")] });
    data.connections[0] = { ...(data.connections[0] as (typeof data.connections)[0]), ...inEuro };
    return data;
  };
  render(<PositionsPanel />);
  await settle();
  const lines = screen.getAllByRole("row").map(({ textContent }) => textContent);
  expect(lines.slice(1)).toEqual([
    "A",
    expect.stringContaining("+100.00"),
    "Broker FarEUR",
    expect.stringContaining("−20.00"),
    expect.stringContaining("+100.00"),
  ]);
  expect(screen.getByText(/3 Positionen/).textContent).toContain("+80.00 EUR");
});

test("in a long list, the account's heading and the typed lots stay while other positions are in view", async () => {
  vi.spyOn(HTMLElement.prototype, "clientHeight", "get").mockReturnValue(240);
  held = Array.from({ length: 100 }, (_, at) => position(`${at}`, { symbol: `S${at}` }));
  answers = () => dataOf({ A: held, Far: [position("far")] });
  const { container } = render(
    <div style={{ overflowY: "auto" }}>
      <PositionsPanel />
    </div>,
  );
  await settle();
  press("½", 2);
  fireEvent.change(screen.getByRole("textbox", { name: "Teil-Lot" }), { target: { value: "0.3" } });
  const scroller = container.firstChild as HTMLElement;
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockImplementation(function (this: Element) {
    return new DOMRect(0, this === scroller ? 0 : -scroller.scrollTop);
  });
  scroller.scrollTop = 60 * 24;
  fireEvent.scroll(scroller);
  await settle();
  const symbols = screen.getAllByRole("row").map((row) => row.firstChild?.textContent);
  expect(symbols).toContain("S62");
  expect(symbols.slice(0, 3)).toEqual(["Symbol", "A", "S2"]);
  expect(screen.getByRole<HTMLInputElement>("textbox", { name: "Teil-Lot" }).value).toBe("0.3");
});

test.each([
  ["an exchange account", { id: "crypto-bitget", platform: "crypto", broker: "Bitget" }],
  ["a second MetaTrader account without positions", { id: "B", label: "B" }],
])("the positions of a single account also have a heading if the user has %s", async (_, other) => {
  answers = () => dataOf({ A: [position("1")], B: [] });
  const { connections, setConnections } = BrokerStore.getState();
  render(<PositionsPanel />);
  await settle();
  expect(screen.getAllByRole("row")[1]?.textContent).toContain("EURUSD");
  const [own] = connections as [Connection];
  act(() => setConnections([...connections, { ...own, ...other }]));
  expect(screen.getAllByRole("row")[1]?.textContent).toBe("A");
});

test("'no positions' is shown only while every account confirms it, and old positions show their age", async () => {
  const pushes = pushChannel<BridgePositionsEvent>();
  Object.assign(window.terminal?.bridge ?? {}, { onPositions: pushes.on });
  answers = () => null;
  render(<PositionsPanel />);
  act(() => pushes.send({ connection_id: "A", positions: [position("1")] }));
  await settle();
  expect(screen.queryByText(/zuletzt gesehen/)).toBeNull();
  await settle(62_000);
  expect(screen.getByText("zuletzt gesehen vor 1 min")).toBeTruthy();
  expect(screen.getByText("EURUSD")).toBeTruthy();
  act(() => pushes.send({ connection_id: "A", positions: [] }));
  await settle();
  expect(screen.getByText("Du hast keine offenen Positionen.")).toBeTruthy();
  const { connections, setConnections } = BrokerStore.getState();
  const [own] = connections as [Connection];
  // Add a second account. Neither its bridge nor the server has sent any data about it yet.
  act(() => setConnections([own, { ...own, id: "B", state: "connecting" }]));
  expect(screen.queryByText("Du hast keine offenen Positionen.")).toBeNull();
  expect(screen.getByText(/: noch keine Daten/)).toBeTruthy();
  act(() => setConnections(connections));
  act(() => ServerAccountsStore.setState({ known: "silent" }));
  expect(screen.queryByText("Du hast keine offenen Positionen.")).toBeNull();
  expect(screen.getByText("Positionen unbekannt")).toBeTruthy();
  act(() => ServerAccountsStore.setState({ known: "known" }));
  act(() => setConnections([own, { ...own, id: "crypto-okx", platform: "crypto", state: "connecting" }]));
  expect(screen.queryByText("Du hast keine offenen Positionen.")).toBeNull();
  act(() => setConnections(connections));
  await settle(62_000);
  expect(screen.queryByText("Du hast keine offenen Positionen.")).toBeNull();
  expect(screen.getByText("A: zuletzt gesehen vor 1 min")).toBeTruthy();
});

test.each([
  ["a sleep of the computer", () => vi.setSystemTime(Date.now() + 8 * 3_600_000)],
  ["a minute without data from the account", () => settle(62_000)],
])("after %s, SL+ sends no stop until the account has sent a new price", async (_, pass) => {
  const pushes = pushChannel<BridgePositionsEvent>();
  Object.assign(window.terminal?.bridge ?? {}, { onPositions: pushes.on });
  answers = () => null;
  render(<PositionsPanel />);
  act(() => pushes.send({ connection_id: "A", positions: [position("1", { currentPrice: 1.11 })] }));
  await settle();
  await pass();
  press("SL+");
  await settle();
  expect([commands, toast.list().map(({ text }) => text)]).toEqual([[], [t("trade.priceWaiting")]]);
  act(() => pushes.send({ connection_id: "A", positions: [position("1", { currentPrice: 1.104 })] }));
  await settle();
  press("SL+");
  await settle();
  expect(commands).toMatchObject([{ action: "modify", sl: 1.102 }]);
});

test("the sum of the positions names the accounts that it lacks because the user has hidden them", async () => {
  answers = () => dataOf({ A: [position("1")], B: [position("2")] });
  const { connections, setConnections } = BrokerStore.getState();
  act(() => setConnections([...connections, { ...(connections[0] as Connection), id: "B", label: "B" }]));
  ChartPositionsFilterStore.getState().setSichtbarGruppe("blue", "B", false);
  render(<PositionsPanel />);
  await settle();
  expect(document.body.textContent).toContain("+100.00 ohne A · B");
});

test("the panel says how many accounts are hidden, and a button shows them again", async () => {
  ChartPositionsFilterStore.getState().setSichtbarGruppe("blue", "A", false);
  render(<PositionsPanel />);
  await settle();
  expect(screen.getByText("1 Konto/Konten sind hier ausgeblendet (Blau)")).toBeTruthy();
  const { connections, setConnections } = BrokerStore.getState();
  const [own] = connections as [Connection];
  act(() => setConnections([own, { ...own, id: "crypto-okx", platform: "crypto" }]));
  expect(screen.queryByText("Positionen unbekannt")).toBeNull();
  press("alle einblenden");
  expect(screen.getByText("EURUSD")).toBeTruthy();
});
