import { chartInUse } from "../chart/open-charts";
import { noAccountText, ServerAccountsStore } from "../state/accounts/accounts-known";
import { BrokerStore } from "../state/accounts/broker-store";
import { TIMEFRAME_CODES } from "../state/prices/timeframes";
import { AuthStore } from "../state/server/auth-store";
import { type Density, SettingsStore, type ThemeName } from "../state/settings-store";
import { QuickOrderStore } from "../state/trade-route/quick-order";
import { resolveTradeTarget } from "../state/trade-route/trade-target";
import { sendEvent } from "../state/window-events";
import { ChartToolsStore, type DrawingTool } from "../state/workspace/chart-tools-store";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { notePanelUsed } from "../state/workspace/used-panels";
import { WorkspaceStore } from "../state/workspace/workspace-store";
import { t } from "../texts";
import { isTextEntry, OPEN_DIALOGS } from "../ui";
import { PANEL_IDS, PANELS, type PanelId } from "./panels";
import { openDialog, showShellNotice } from "./shell-store";
import { storeLiveLayout } from "./workspace/live-layout";
import { exportWorkspace, importWorkspace } from "./workspace/workspace-files";

const DRAW_TOOLS: ReadonlyMap<string, DrawingTool> = new Map<string, DrawingTool>([
  ["chart.drawTrendline", "trendline"],
  ["chart.drawRay", "ray"],
  ["chart.drawArrow", "arrow"],
  ["chart.drawFib", "fib"],
  ["chart.drawRect", "rectangle"],
  ["chart.drawHorizontal", "horizontal"],
  ["chart.drawVertical", "vertical"],
]);

const DENSITIES: ReadonlyMap<string, Density> = new Map<string, Density>([
  ["compact", "compact"],
  ["normal", "normal"],
  ["large", "large"],
  ["extra-large", "extra-large"],
  ["extraLarge", "extra-large"],
  ["xxl", "xxl"],
]);

const THEMES: readonly string[] = ["dark", "light", "custom"] satisfies ThemeName[];

const openPanel = (id: PanelId) => () => sendEvent("brantel:open-panel", { id, takesFocus: true });
const menuOf = (id: PanelId) => (PANELS[id].menu ? [[PANELS[id].menu, openPanel(id)] as const] : []);

const saveWorkspace = () => {
  openDialog("layouts", "save");
  storeLiveLayout();
  void WorkspaceStore.getState().saveToServer();
};
const manageLayouts = () => openDialog("layouts", "manage");

/**
 * What each command does. Commands come from the native menu and its keyboard shortcuts, the toolbar and the AI coach.
 */
const COMMANDS: ReadonlyMap<string, () => void> = new Map<string, () => void>([
  ["settings.open", () => openDialog("settings")],
  ["view.toggleFormationenFeld", toggleFormationsBox],
  ["auth.logout", () => void AuthStore.getState().logout()],
  ["updates.check", () => void window.terminal?.updater.check().catch(() => {})],
  ["workspace.new", () => WorkspaceStore.getState().applyDefaultLayout("beginner")],
  ["workspace.save", saveWorkspace],
  ["workspace.saveAs", saveWorkspace],
  ["workspace.load", manageLayouts],
  ["workspace.manage", manageLayouts],
  ["workspace.export", exportWorkspace],
  ["workspace.import", () => void importWorkspace()],
  ["help.tour", () => openDialog("tour")],
  ["help.about", () => openDialog("about")],
  ["help.selftest", () => openDialog("selftest")],
  ["tools.aiForecast", openPanel("ai")],
  ["tools.calendar", openPanel("calendar")],
  ["tools.news", openPanel("news")],
  ["tools.journal", openPanel("tagebuch")],
  ["broker.connect", () => openDialog("connect", "home")],
  ["broker.manage", () => openDialog("connect", "manage")],
  ["bridge.status", () => openDialog("connect", "status")],
  ["trade.quickBuy", () => quickTrade("buy")],
  ["trade.quickSell", () => quickTrade("sell")],
  ["trade.closeAll", () => sendEvent("brantel:close-all-positions")],
  ["chart.new", () => sendEvent("brantel:new-chart")],
  ["panels.newTrade", () => sendEvent("brantel:new-trade")],
  ["panels.newPositions", () => sendEvent("brantel:new-positions")],
  ["chart.indicatorAdd", () => sendEvent("brantel:open-indicator-picker")],
  ["chart.clearDrawings", () => sendEvent("brantel:clear-drawings")],
  ...PANEL_IDS.flatMap(menuOf),
  ...[...DRAW_TOOLS].map(([id, tool]) => [id, () => ChartToolsStore.getState().setDrawingTool(tool)] as const),
  ...TIMEFRAME_CODES.map((code) => [`chart.tf.${code.toLowerCase()}`, () => changeTimeframe(code)] as const),
]);

/** Commands that end with a value, such as "theme.dark". */
const FAMILIES: readonly (readonly [prefix: string, run: (value: string) => void])[] = [
  ["layout.reset.", (name) => sendEvent("brantel:layout-reset", { name })],
  ["theme.", (name) => THEMES.includes(name) && SettingsStore.getState().setTheme(name as ThemeName)],
  [
    "density.",
    (name) => {
      const density = DENSITIES.get(name);
      if (density) SettingsStore.getState().setDensity(density);
    },
  ],
];

/**
 * The commands that are accepted while no user is signed in. All others are ignored, because they could change the last
 * user's settings. The dialogs of "settings.open" and "help.about" open only after the sign-in.
 */
const WITHOUT_USER = new Set(["settings.open", "help.about", "help.selftest", "updates.check", "auth.logout"]);

export function handleMenuCommand(id: string): void {
  if (!AuthStore.getState().authenticated && !WITHOUT_USER.has(id)) return;
  const command = COMMANDS.get(id);
  if (command) command();
  else for (const [prefix, run] of FAMILIES) if (id.startsWith(prefix)) run(id.slice(prefix.length));
}

function changeTimeframe(code: string): void {
  const chart = chartInUse();
  if (chart) chart.changeTimeframe(code);
  else SymbolGroupStore.getState().setGroupTimeframe("blue", code);
}

function toggleFormationsBox(): void {
  const settings = SettingsStore.getState();
  const hidden = settings.formationenFeldSichtbar === false;
  settings.setFormationenFeldSichtbar(hidden);
  if (hidden) settings.setFormationenFeldMinimiert(false);
}

/**
 * Asks the main trade panel to send an order. If the panel's order ticket isn't visible, opens the panel without
 * sending an order, and shows a notice that asks the user to confirm the order there.
 */
function quickTrade(side: "buy" | "sell"): void {
  const obstacle = quickTradeObstacle();
  if (obstacle) showShellNotice(t(obstacle));
  else sendEvent("brantel:quick-trade", { side });
}

function quickTradeObstacle(): string | null {
  const { activeBroker } = BrokerStore.getState();
  const { target, blocked } = resolveTradeTarget();
  if (blocked) return "trade.checkingConnections";
  if (!target || target.platform === "crypto") {
    if (!activeBroker) return noAccountText(ServerAccountsStore.getState().known, "trade.quickNoBroker");
    if (activeBroker.platform === "crypto") return "trade.quickCryptoOnly";
  }
  if (isTypingOrAsked()) return "trade.quickBlocked";
  if (QuickOrderStore.getState().order) return null;
  sendEvent("brantel:open-panel", { id: "trade" });
  notePanelUsed("trade");
  return "trade.quickPanelOpened";
}

/**
 * Returns true if a dialog is open or the user is typing. No order may be sent then, because a dialog can hide what is
 * ordered, and a key that is pressed in a text field is meant as text.
 */
const isTypingOrAsked = (): boolean =>
  document.querySelector(OPEN_DIALOGS) !== null || isTextEntry(document.activeElement);
