import { act, cleanup, fireEvent, render, renderHook, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeCallResult } from "../../../src/page-api/types";
import { useOpenChart } from "../../chart/open-charts";
import { BrokerStore } from "../../state/accounts/broker-store";
import { bindingKey } from "../../state/accounts/connection-rules";
import { placeholderSymbol } from "../../state/accounts/symbols/read-symbols";
import { installHost } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { useLinkedSymbol } from "../../state/workspace/panel-links";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { SymbolManagerDialog } from "./SymbolManagerDialog";

const account = (id: string): Connection => ({
  id,
  platform: "mt5",
  label: id,
  broker: id,
  state: "connected",
  enabled: true,
  local: true,
});
const [near, far] = [account("Near"), account("Far")];
const many = Array.from({ length: 5000 }, (_, i) => ({ ...placeholderSymbol(`SYM${i}`), path: "Forex\\Majors" }));

beforeEach(() => {
  // The test has no layout, so the list would have no height and no rows.
  vi.spyOn(HTMLElement.prototype, "clientHeight", "get").mockReturnValue(480);
  vi.spyOn(HTMLElement.prototype, "clientWidth", "get").mockReturnValue(600);
  const store = BrokerStore.getState();
  store.setConnections([near, far]);
  store.setActiveBroker(near);
  store.setSymbols(many);
});
afterEach(() => {
  cleanup();
  BrokerStore.getState().resetBrokerAuswahl();
  vi.useRealTimers();
});

const settle = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
// The tabs react to `mousedown`, not to `click`.
const choose = (name: RegExp) => fireEvent.mouseDown(screen.getByRole("tab", { name }));
const search = (text: string) => fireEvent.change(screen.getByRole("textbox"), { target: { value: text } });

test("the search finds one of thousands of symbols, and a click opens the symbol on the account of the list", () => {
  const onClose = vi.fn();
  render(<SymbolManagerDialog open onClose={onClose} />);
  expect(screen.getByRole("tab", { selected: true }).textContent).toBe("Near (5000)");
  search("sym");
  expect(screen.getAllByText(/^SYM\d+$/).length).toBeLessThan(120);
  search(" sym4711 ");
  fireEvent.click(screen.getByRole("button", { name: "Öffnen" }));
  expect(SymbolGroupStore.getState().groupSymbols.blue).toBe("SYM4711");
  expect(BrokerStore.getState().bindings).toEqual({
    [bindingKey("blue", "SYM4711")]: { connectionId: "Near", broker: "Near", platform: "mt5" },
  });
  expect(onClose).toHaveBeenCalled();
});

test.each([
  ["green", true, "BTCUSD"],
  ["green", false, "USOIL"],
  ["none", false, "USOIL"],
] as const)(
  "a chart in the group %s, beside a visible chart in the blue group (%s), shows %s",
  (group, isSeen, shown) => {
    SymbolGroupStore.getState().setPanelGroup("chart-2", group);
    const linked = renderHook(() => useLinkedSymbol("chart-2", "BTCUSD")).result;
    act(() => linked.current.setSymbol("BTCUSD"));
    const chart = { symbol: "BTCUSD", timeframe: "H1", changeTimeframe: () => {} };
    renderHook(() => useOpenChart({ ...chart, panelId: "chart-2", group, isSeen: () => true }));
    renderHook(() => useOpenChart({ ...chart, panelId: "chart-3", group: "blue", isSeen: () => isSeen }));
    render(<SymbolManagerDialog open onClose={() => {}} />);
    choose(/Marktdaten/);
    search("usoil");
    fireEvent.doubleClick(screen.getByText("USOIL"));
    expect([SymbolGroupStore.getState().groupSymbols.blue, linked.current.symbol]).toEqual(["USOIL", shown]);
  },
);

test("a German name finds a symbol that the broker describes in English", () => {
  BrokerStore.getState().setSymbols([
    { ...placeholderSymbol("XAGUSD.m"), description: "Silver vs US Dollar" },
    { ...placeholderSymbol("XAUUSD.m"), description: "Gold vs US Dollar" },
  ]);
  render(<SymbolManagerDialog open onClose={() => {}} />);
  search("Silber");
  expect(screen.getAllByText(/^XA.USD/).map(({ textContent }) => textContent)).toEqual(["XAGUSD.m"]);
});

test("a symbol from the market list isn't linked to an account", () => {
  BrokerStore.getState().setBinding("USOIL", { connectionId: "Near", broker: "", platform: "" });
  render(<SymbolManagerDialog open onClose={() => {}} />);
  choose(/Marktdaten/);
  search("öl");
  const names = ["USOIL", "UKOIL"].map((name) => screen.getByText(name));
  fireEvent.doubleClick(names[0] as HTMLElement);
  expect(BrokerStore.getState().bindings).toEqual({});
});

test("the symbols of another account are loaded with its tab, and an error is shown if that fails", async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const symbols = vi.fn(async (): Promise<BridgeCallResult> => ({ ok: false, error: "timeout" }));
  installHost({ bridge: { symbols } });
  render(<SymbolManagerDialog open onClose={() => {}} />);
  choose(/Far/);
  expect(screen.getByText("Broker-Symbole werden geladen …")).toBeTruthy();
  await settle(20_000);
  expect(
    within(screen.getByRole("dialog")).getByText(/Symbole konnten nicht geladen werden \(no_symbols\)/),
  ).toBeTruthy();
  symbols.mockResolvedValue({ ok: true, result: { symbols: many } });
  // Choosing the tab again loads the symbols immediately, without waiting for the next retry.
  choose(/Marktdaten/);
  choose(/Far/);
  await settle(0);
  expect(screen.getByRole("tab", { name: /Far/ }).textContent).toBe("Far (5000)");
});
