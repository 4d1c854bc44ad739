import type { MenuItemConstructorOptions } from "electron";
import { plainLabel } from "./menu-label";

type Item = MenuItemConstructorOptions;
type Click = () => void;

/** The actions of the menu items. `command` sends a command to the page; the main process handles all others itself. */
export interface MenuActions {
  command(id: string): void;
  openDocs: Click;
  openLogs: Click;
  openFeedback: Click;
  openSupport: Click;
  openAdmin: Click;
  showAbout: Click;
}

const TIMEFRAMES = ["M1", "M5", "M15", "M30", "H1", "H4", "D1", "W1", "MN"];

/** Returns the whole menu bar. `t` returns the label for a text key. */
export function menuTemplate(
  t: (key: string) => string,
  actions: MenuActions,
  admin: boolean,
  platform = process.platform,
): Item[] {
  const label = (name: string) => plainLabel(t(`menu.${name}`));
  const menu = (name: string, submenu: Item[]): Item => ({ label: label(name), submenu });
  const host = (name: string, click: Click): Item => ({ label: label(name), click });
  const item = (id: string, name: string, accelerator?: string): Item => ({
    id,
    label: label(name),
    click: () => actions.command(id),
    ...(accelerator && { accelerator: `CmdOrCtrl+${accelerator}` }),
  });
  const line: Item = { type: "separator" };
  // The menus `program`, `windows` and `edit` exist only on macOS. There, shortcuts such as Cmd+C and Cmd+W work only
  // if a menu contains them. This also applies to the sign-in window.
  const program: Item = {
    role: "appMenu",
    submenu: [
      host("helpAbout", actions.showAbout),
      line,
      { role: "services", label: label("appServices") },
      line,
      { role: "hide", label: label("appHide") },
      { role: "hideOthers", label: label("appHideOthers") },
      { role: "unhide", label: label("appShowAll") },
      line,
      { role: "quit", label: label("fileQuit") },
    ],
  };
  const windows: Item = {
    role: "windowMenu",
    label: label("window"),
    submenu: [
      { role: "minimize", label: label("windowMinimize") },
      { role: "zoom", label: label("windowZoom") },
      { role: "close", label: label("windowClose") },
      line,
      { role: "front", label: label("windowFront") },
    ],
  };
  const edit = menu("edit", [
    { role: "undo", label: label("editUndo") },
    { role: "redo", label: label("editRedo") },
    line,
    { role: "cut", label: label("editCut") },
    { role: "copy", label: label("editCopy") },
    { role: "paste", label: label("editPaste") },
    { role: "selectAll", label: label("editSelectAll") },
  ]);

  const isMac = platform === "darwin";
  return [
    ...(isMac ? [program] : []),
    menu("file", [
      item("workspace.new", "fileWorkspaceNew"),
      item("workspace.save", "fileWorkspaceSave", "S"),
      item("workspace.load", "fileWorkspaceLoad", "O"),
      item("workspace.export", "fileWorkspaceExport"),
      item("workspace.import", "fileWorkspaceImport"),
      line,
      item("settings.open", "fileSettings", ","),
      item("updates.check", "fileCheckUpdates"),
      line,
      item("auth.logout", "fileLogout"),
      { role: "quit", label: label("fileQuit") },
    ]),
    ...(isMac ? [edit] : []),
    menu("connect", [
      item("broker.connect", "connectAdd"),
      item("broker.manage", "connectManage"),
      line,
      item("bridge.status", "connectBridgeStatus"),
    ]),
    menu("chart", [
      item("chart.new", "chartNew", "N"),
      menu(
        "chartTimeframe",
        TIMEFRAMES.map((name, index) => {
          const id = `chart.tf.${name.toLowerCase()}`;
          return { id, label: name, accelerator: `CmdOrCtrl+${index + 1}`, click: () => actions.command(id) };
        }),
      ),
      item("chart.indicatorAdd", "chartIndicator", "I"),
      item("chart.drawTrendline", "chartDrawTrendline"),
      item("chart.drawRay", "chartDrawRay"),
      item("chart.drawArrow", "chartDrawArrow"),
      item("chart.drawHorizontal", "chartDrawHorizontal"),
      item("chart.drawVertical", "chartDrawVertical"),
      item("chart.drawFib", "chartDrawFib"),
      item("chart.drawRect", "chartDrawRect"),
      line,
      item("chart.clearDrawings", "chartClearDrawings"),
    ]),
    menu("trade", [
      item("trade.quickBuy", "tradeQuickBuy", "B"),
      item("trade.quickSell", "tradeQuickSell", "Shift+B"),
      // Never give this command a keyboard shortcut, because nobody should close all positions by accident.
      item("trade.closeAll", "tradeCloseAll"),
    ]),
    menu("view", [
      item("panels.toggleWatchlist", "viewPanelWatchlist"),
      item("panels.toggleTradePanel", "viewPanelTrade"),
      item("panels.newTrade", "viewPanelTradeNew"),
      item("panels.togglePositions", "viewPanelPositions"),
      item("panels.newPositions", "viewPanelPositionsNew"),
      item("panels.toggleAccount", "viewPanelAccount"),
      item("panels.toggleAi", "viewPanelAi"),
      item("panels.toggleHistory", "viewPanelHistory"),
      item("panels.togglePending", "viewPanelPending"),
      line,
      item("panels.toggleCoach", "viewPanelCoach"),
      item("panels.toggleWhale", "viewPanelWhale"),
      item("panels.toggleMarketWeather", "viewPanelMarketWeather"),
      item("panels.toggleMarktkompass", "viewPanelMarktkompass"),
      item("panels.toggleProfil", "viewPanelProfil"),
      item("panels.toggleTagebuch", "viewPanelTagebuch"),
      item("panels.toggleProtokoll", "viewPanelProtokoll"),
      line,
      item("view.toggleFormationenFeld", "viewFormationenFeld"),
      item("panels.toggleCalendar", "viewPanelCalendar"),
      item("panels.toggleNews", "viewPanelNews"),
      line,
      item("panels.toggleFootprint", "viewPanelFootprint"),
      item("panels.toggleVolumeProfile", "viewPanelVolumeProfile"),
      item("panels.toggleDom", "viewPanelDom"),
      item("panels.toggleLiquidationHeatmap", "viewPanelLiquidationHeatmap"),
      item("panels.toggleLiquidityHeatmap", "viewPanelLiquidityHeatmap"),
      line,
      menu("viewLayoutReset", [
        item("workspace.saveAs", "layoutSaveAs", "Shift+S"),
        item("workspace.manage", "layoutManage"),
        line,
        item("layout.reset.beginner", "layoutBeginner"),
        item("layout.reset.daytrader", "layoutDaytrader"),
        item("layout.reset.scalper", "layoutScalper"),
        item("layout.reset.multimon", "layoutMultimon"),
        item("layout.reset.analyse", "layoutAnalyse"),
      ]),
      { role: "togglefullscreen", label: label("viewFullscreen") },
      line,
      menu("viewTheme", [
        item("theme.dark", "themeDark"),
        item("theme.light", "themeLight"),
        item("theme.custom", "themeCustom"),
      ]),
      menu("viewDensity", [
        item("density.compact", "densityCompact"),
        item("density.normal", "densityNormal"),
        item("density.large", "densityLarge"),
        item("density.extraLarge", "densityExtraLarge"),
        item("density.xxl", "densityXxl"),
      ]),
    ]),
    menu("tools", [
      item("tools.aiForecast", "toolsAiForecast"),
      item("tools.journal", "toolsJournal"),
      item("tools.news", "toolsNews"),
      item("tools.calendar", "toolsCalendar"),
    ]),
    ...(isMac ? [windows] : []),
    menu("help", [
      host("helpDocs", actions.openDocs),
      item("help.tour", "helpTour"),
      item("help.selftest", "helpSelftest"),
      line,
      host("helpLogs", actions.openLogs),
      host("helpFeedback", actions.openFeedback),
      host("helpSupport", actions.openSupport),
      ...(admin ? [host("helpAdmin", actions.openAdmin)] : []),
      line,
      host("helpAbout", actions.showAbout),
    ]),
  ];
}
