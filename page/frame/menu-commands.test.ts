import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BrokerSymbolListsStore } from "../feeds/chart-data/broker-symbol-lists-store";
import { ServerAccountsStore } from "../state/accounts/accounts-known";
import { BrokerStore } from "../state/accounts/broker-store";
import { placeholderSymbol } from "../state/accounts/symbols/read-symbols";
import { AuthStore } from "../state/server/auth-store";
import { SettingsStore } from "../state/settings-store";
import { QuickOrderStore } from "../state/trade-route/quick-order";
import type * as Targets from "../state/trade-route/trade-target";
import type { Connection } from "../state/types";
import { onEvent } from "../state/window-events";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { t } from "../texts";
import { runCoachAction } from "./coach-actions";
import { handleMenuCommand } from "./menu-commands";
import { ShellStore } from "./shell-store";

const { resolveTradeTarget } = vi.hoisted(() => ({ resolveTradeTarget: vi.fn() }));
vi.mock("../state/trade-route/trade-target", async (original) => ({
  ...(await original<typeof Targets>()),
  resolveTradeTarget,
}));

const MT = { connectionId: "mt-1", broker: "Demo", platform: "mt5", local: true };
const EXCHANGE = { id: "crypto-bitget", platform: "crypto", state: "connected" } as Connection;

const TICKET = { symbol: "XAUUSD", account: "Demo", lots: { buy: 0.1, sell: 0.1 } };

const orders: string[] = [];
let stop: () => void;
beforeEach(() => {
  ServerAccountsStore.setState({ known: "known" });
  orders.length = 0;
  stop = onEvent("brantel:quick-trade", ({ side }) => orders.push(side));
  ShellStore.setState(ShellStore.getInitialState());
  AuthStore.setState({ authenticated: true });
});
afterEach(() => {
  stop();
  QuickOrderStore.setState({ order: null });
});

test.each([
  ["a connection that is still being checked", { target: null, blocked: true }, null, "trade.checkingConnections"],
  ["no broker", { target: null, blocked: false }, null, "trade.quickNoBroker"],
  ["only an exchange", { target: null, blocked: false }, EXCHANGE, "trade.quickCryptoOnly"],
  ["no open order panel", { target: MT, blocked: false }, null, "trade.quickPanelOpened"],
])("no quick order is sent if there is %s", (_case, target, activeBroker, notice) => {
  resolveTradeTarget.mockReturnValue(target);
  BrokerStore.setState({ activeBroker });
  handleMenuCommand("trade.quickBuy");
  expect(orders).toEqual([]);
  expect(ShellStore.getState().notice).toBe(t(notice));
});

test("one command sends one order", () => {
  resolveTradeTarget.mockReturnValue({ target: MT, blocked: false });
  QuickOrderStore.setState({ order: TICKET });
  handleMenuCommand("trade.quickSell");
  expect(orders).toEqual(["sell"]);
});

test("the value at the end of a command changes its setting, and an unknown value changes nothing", () => {
  for (const id of [
    "density.extraLarge",
    "density.huge",
    "theme.light",
    "theme.constructor",
    "chart.tf.mn",
    "constructor",
  ])
    handleMenuCommand(id);
  expect(SettingsStore.getState()).toMatchObject({ density: "extra-large", theme: "light" });
  expect(SymbolGroupStore.getState().groupTimeframes.blue).toBe("MN");
});

test("without a sign-in, commands don't change the last user's settings", () => {
  AuthStore.setState({ authenticated: false });
  const before = [SettingsStore.getState(), SymbolGroupStore.getState()];
  for (const id of ["density.xxl", "theme.dark", "chart.tf.m5", "help.tour", "help.selftest"]) handleMenuCommand(id);
  expect([SettingsStore.getState(), SymbolGroupStore.getState()]).toEqual(before);
  expect(Object.keys(ShellStore.getState().dialogs)).toEqual(["selftest"]);
});

test("the coach can open a chart, but can neither trade nor sign out", () => {
  resolveTradeTarget.mockReturnValue({ target: MT, blocked: false });
  QuickOrderStore.setState({ order: TICKET });
  for (const command of ["trade.quickBuy", "auth.logout", "favorites.add:BTCUSD:H4", "chart.open:btcusd:H4"])
    runCoachAction(command);
  expect(orders).toEqual([]);
  expect(SymbolGroupStore.getState()).toMatchObject({
    groupSymbols: { blue: "BTCUSD" },
    groupTimeframes: { blue: "H4" },
  });
});

test("a symbol that the coach opens has the name that its account uses", () => {
  const list = { ...MT, state: "connected", complete: true, symbols: [placeholderSymbol("EURUSD.m")] };
  BrokerSymbolListsStore.setState({ lists: [list] });
  runCoachAction("chart.open:EURUSD.M");
  expect(SymbolGroupStore.getState().groupSymbols.blue).toBe("EURUSD.m");
});
