import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeCallResult } from "../../src/page-api/types";
import { BrokerStore } from "../state/accounts/broker-store";
import { loadConnections, resetConnectionMemory } from "../state/accounts/connections";
import { placeholderSymbol } from "../state/accounts/symbols/read-symbols";
import { installHost, later } from "../state/test-host";
import { SymbolPicker, type SymbolPickerProps } from "./SymbolPicker";

const answers = new Map<string, () => Promise<BridgeCallResult>>();
const asked = vi.fn();
const listOf = (...names: string[]): BridgeCallResult => ({
  ok: true,
  result: { symbols: names.map(placeholderSymbol), truncated: false },
});

beforeEach(() => {
  // Failed requests are repeated after a second, so the tests control the time.
  vi.useFakeTimers();
  resetConnectionMemory();
  asked.mockClear();
  answers.clear();
  const account = (id: string) => ({ id, platform: "mt5", label: id, state: "connected", enabled: true });
  installHost({
    bridge: {
      getStatus: async () => ({ connections: [account("First"), account("Second")] }) as never,
      symbols: async (params) => {
        const connection_id = String(params.connection_id);
        asked(connection_id);
        return (await answers.get(connection_id)?.()) ?? { ok: false, error: "none" };
      },
    },
  });
});
afterEach(() => {
  cleanup();
  BrokerStore.getState().resetBrokerAuswahl();
  vi.useRealTimers();
});

const settle = () => act(() => vi.advanceTimersByTimeAsync(10));
const show = (props: Partial<SymbolPickerProps> = {}) =>
  render(<SymbolPicker value="XAUUSD" accountId={null} onSelect={() => {}} {...props} />);
const toggle = async () => {
  fireEvent.click(screen.getByRole("button", { name: "XAUUSD" }));
  await settle();
};
const type = (text: string) => fireEvent.change(screen.getByRole("textbox"), { target: { value: text } });
const enter = () => fireEvent.keyDown(screen.getByRole("textbox"), { key: "Enter" });

test("an answer that comes after closing is ignored, and the list is requested again", async () => {
  const first = later<BridgeCallResult>();
  answers.set("First", () => first.promise);
  show();
  await toggle();
  await toggle();
  first.settle(listOf("EURUSD"));
  await settle();
  expect(BrokerStore.getState().symbolsByConnection).toEqual({});
  expect(asked.mock.calls).toEqual([["First"]]);

  answers.set("First", async () => listOf("EURUSD"));
  BrokerStore.getState().setConnections(await loadConnections());
  await toggle();
  screen.getByText("EURUSD");
  await toggle();
  await toggle();
  // The loaded list is kept. The list that failed is requested again each time the picker opens.
  expect(asked.mock.calls.flat()).toEqual(["First", "First", "Second", "Second"]);
});

test("if free text isn't allowed, the picker accepts only listed names, and uses the first account with the name", async () => {
  answers.set("First", async () => listOf("GBPUSD"));
  answers.set("Second", async () => listOf("EURUSD"));
  const onSelect = vi.fn();
  show({ onSelect, allowFreeText: false });
  await toggle();
  screen.getByText("EURUSD");
  type("nothing");
  enter();
  expect(onSelect).not.toHaveBeenCalled();
  type(" eurusd");
  enter();
  expect(onSelect).toHaveBeenCalledWith({
    connectionId: "Second",
    broker: "Second",
    platform: "mt5",
    symbol: "EURUSD",
  });
  expect(screen.queryByRole("textbox")).toBeNull();
});

test("Enter chooses the only symbol that the search finds, and none if the search finds several", async () => {
  answers.set("First", async () => listOf("DAX40", "EURUSD.r", "EURGBP"));
  answers.set("Second", async () => listOf("DAX40"));
  const onSelect = vi.fn();
  show({ onSelect, allowFreeText: false });
  for (const text of ["eur", "dax", "eurusd"]) {
    if (!screen.queryByRole("textbox")) await toggle();
    type(text);
    enter();
  }
  expect(onSelect.mock.calls.flat()).toMatchObject([
    { connectionId: "First", symbol: "DAX40" },
    { connectionId: "First", symbol: "EURUSD.r" },
  ]);
});

test("Enter stays at the account that the user trades with, even if another account has the same symbol", async () => {
  answers.set("First", async () => listOf("DAX40", "EURUSD", "GOLD", "GOLDmicro"));
  answers.set("Second", async () => listOf("DAX40", "EURUSD.m", "XAUUSD"));
  const onSelect = vi.fn();
  show({ onSelect, allowFreeText: false, accountId: "Second" });
  for (const text of ["dax", "dax40", "eurusd", "gold", "goldmicro"]) {
    await toggle();
    type(text);
    enter();
  }
  expect(onSelect.mock.calls.flat()).toMatchObject([
    { connectionId: "Second", symbol: "DAX40" },
    { connectionId: "Second", symbol: "DAX40" },
    { connectionId: "Second", symbol: "EURUSD.m" },
    { connectionId: "Second", symbol: "XAUUSD" },
    { connectionId: "First", symbol: "GOLDmicro" },
  ]);
});

test("the symbols of the account that the user trades with come first", async () => {
  for (const id of ["First", "Second"]) answers.set(id, async () => listOf("GBPUSD"));
  const onSelect = vi.fn();
  show({ onSelect, accountId: "Second" });
  await toggle();
  type("gbp");
  fireEvent.click(screen.getAllByText("GBPUSD")[0] as HTMLElement);
  expect(onSelect.mock.lastCall).toMatchObject([{ connectionId: "Second", symbol: "GBPUSD" }]);
});

test("a pair is found in every common spelling", async () => {
  answers.set("First", async () => listOf("EURUSD.r", "BTCUSD", "GBPUSD"));
  show();
  await toggle();
  const found = (text: string) => {
    type(text);
    return screen.queryAllByText(/^[A-Z]{6}(\.r)?$/, { selector: "section *" }).map((name) => name.textContent);
  };
  for (const typed of ["eurusd", "EUR/USD", "eur usd"]) expect(found(typed)).toEqual(["EURUSD.r"]);
  for (const typed of ["btcusdt", "BTC/USDT", "btc usdt"]) expect(found(typed)).toEqual(["BTCUSD"]);
  expect(found("#")).toEqual([]);
});

test("if a symbol isn't found in an incomplete list, the picker says that the list is incomplete", async () => {
  answers.set("First", async () => ({ ok: true, result: { symbols: [placeholderSymbol("GBPUSD")], truncated: true } }));
  answers.set("Second", async () => listOf("GBPUSD"));
  BrokerStore.getState().setConnections(await loadConnections());
  show();
  await toggle();
  type("nothing");
  const sayings = screen.getAllByRole("region").map((account) => account.lastElementChild?.textContent);
  expect(sayings).toEqual([expect.stringContaining("Liste unvollständig."), "Keine Treffer."]);
});

test("if free text is allowed, the picker passes on the typed name", async () => {
  const onSelectFree = vi.fn();
  show({ onSelectFree });
  await toggle();
  type("xau");
  enter();
  expect(onSelectFree).toHaveBeenCalledWith("XAU");
});

test("the picker shows only the first 60 symbols of a long list", async () => {
  answers.set("First", async () => listOf(...Array.from({ length: 250 }, (_, i) => `SYM${i}`)));
  show();
  await toggle();
  expect(screen.getAllByText(/^SYM\d+$/)).toHaveLength(60);
  expect(screen.getByText("Weiter eingrenzen für mehr Treffer …")).toBeTruthy();
});

test("after a search, a list that was scrolled shows the first match", async () => {
  answers.set("First", async () => listOf("EURUSD", "GBPUSD"));
  show();
  await toggle();
  const list = () => screen.getByText("EURUSD").closest("section")?.parentElement as HTMLElement;
  list().scrollTop = 100;
  type("eur");
  expect(list().scrollTop).toBe(0);
});
