import {
  type DockviewApi,
  type DockviewMessages,
  DockviewReact,
  type DockviewReadyEvent,
  type IDockviewPanelProps,
} from "dockview-react";
import "dockview-react/dist/styles/dockview.css";
import { PanelsTopLeft } from "lucide-react";
import { type FunctionComponent, useCallback, useEffect, useLayoutEffect, useRef } from "react";
import { isRecord } from "../../../src/page-api/is-record";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import { useEvent } from "../../state/window-events";
import { scheduleLayoutAutosave } from "../../state/workspace/layout-autosave";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { t as text, useT } from "../../texts";
import { EmptyState } from "../../ui";
import styles from "./DockWorkspace.module.css";
import { type DockFit, keepDockFitting } from "./dock-fit";
import { addNewDockPanel, buildPreset, dockPanelCount, loadDockModel, openDockPanel } from "./dock-layout";
import { publishLayout, readLiveLayout } from "./live-layout";
import { PanelContent } from "./PanelContent";
import { useChosenPreset } from "./use-chosen-preset";

const THEME = {
  name: "kestrova",
  className: styles.theme ?? "",
  tabGroupIndicator: "none",
  dndTabIndicator: "line",
} as const;

function DockPanel({ api, params }: IDockviewPanelProps) {
  const setTitle = useCallback((title: string) => api.setTitle(title), [api]);
  return (
    <PanelContent component={api.component} instanceId={api.id} params={params} where="dock" setTitle={setTitle} />
  );
}

/**
 * The dock library throws if it finds no component, for example for a panel from a newer version. So return `DockPanel`
 * for every name. It shows nothing for an unknown panel.
 */
const COMPONENTS: Record<string, FunctionComponent<IDockviewPanelProps>> = new Proxy({}, { get: () => DockPanel });

const say = (key: string) => (name: string) => text(`mode.${key}`, { name });
/** What the dock library tells screen readers. */
const MESSAGES: Partial<DockviewMessages> = {
  panelOpened: say("panelOpened"),
  panelClosed: say("panelClosed"),
  groupFloated: say("panelFloated"),
  groupDocked: say("panelDocked"),
  closeTab: say("closePanel"),
};

function NoPanels() {
  const t = useT();
  return <EmptyState icon={<PanelsTopLeft />} title={t("mode.noPanels")} />;
}

const showFrontTab = (barOrTab: Element) =>
  barOrTab
    .closest(".dv-tabs-container")
    ?.querySelector(".dv-active-tab")
    ?.scrollIntoView({ block: "nearest", inline: "nearest" });

/** Shows the panels in groups of tabs, which are beside and below each other. */
export function DockWorkspace() {
  const dock = useRef<DockviewApi | null>(null);
  const fitting = useRef<DockFit | null>(null);
  const place = useRef<HTMLDivElement>(null);
  const withdraw = useRef<() => void>(() => {});

  const onReady = ({ api }: DockviewReadyEvent) => {
    if (!place.current) return;
    dock.current = api;
    // The dock library scrolls to the active tab only once. But the tab can move out of view later, when titles change
    // or when the tab bar becomes narrower. So scroll to the active tab again after each change of a size.
    const sizes = new ResizeObserver((changed) => {
      for (const { target } of changed) showFrontTab(target);
    });
    const bars = api.onDidAddGroup(({ element }) => {
      const bar = element.querySelector(".dv-tabs-container");
      if (bar) sizes.observe(bar);
    });
    const tabs = api.onDidAddPanel(({ view }) => sizes.observe(view.tab.element));
    const stored = restore(api);
    const fit = keepDockFitting(api, place.current);
    fitting.current = fit;
    if (stored) fit.arrangedAs(stored);
    const changes = api.onDidLayoutChange(() => scheduleLayoutAutosave("dock", () => readLiveLayout("dock")));
    const front = api.onDidActivePanelChange(({ panel }) => {
      // The user looks at a chart that comes to the front, so it becomes the active chart.
      if (panel?.api.component === "chart") TradeSourceStore.getState().markActiveTradePanel(panel.id);
    });
    const unpublish = publishLayout({ mode: "dock", read: fit.read });
    withdraw.current = () => {
      unpublish();
      fit.end();
      changes.dispose();
      front.dispose();
      bars.dispose();
      tabs.dispose();
      sizes.disconnect();
      dock.current = null;
    };
  };
  // Use a layout effect, because its cleanup runs before the dock library removes the dock. So the last layout can
  // still be read.
  useLayoutEffect(() => () => withdraw.current(), []);

  // The dock library translates the label of a tab's close button only when the title changes. So change each title for
  // a moment.
  const t = useT();
  useEffect(() => {
    for (const { api, title = "" } of dock.current?.panels ?? []) {
      api.setTitle(`${title} `);
      api.setTitle(title);
    }
  }, [t]);

  useChosenPreset((layoutName) => {
    if (!dock.current) return;
    dock.current.clear();
    buildPreset(dock.current, layoutName);
    fitting.current?.arrangedAs(dock.current.toJSON().grid);
  });
  useEvent("brantel:load-layout", (detail) => {
    // Ignore a damaged layout, so that the user keeps the layout on the screen.
    if (dock.current && isRecord(detail?.dockModel) && dockPanelCount(detail.dockModel))
      fitting.current?.arrangedAs(loadDockModel(dock.current, detail.dockModel));
  });
  useEvent("brantel:open-panel", ({ id, symbol, account, takesFocus }) => {
    if (!dock.current) return;
    openDockPanel(dock.current, id, symbol, account);
    // Focus the panel, not a control in it, so that an accidental Enter or Space does nothing.
    if (takesFocus) dock.current.activeGroup?.model.focusContent();
  });
  useEvent("brantel:new-chart", () => dock.current && addNewDockPanel(dock.current, "chart"));
  useEvent("brantel:new-positions", () => dock.current && addNewDockPanel(dock.current, "positions"));
  useEvent("brantel:new-trade", () => dock.current && addNewDockPanel(dock.current, "trade"));

  return (
    <div ref={place} className={styles.dock}>
      <DockviewReact
        theme={THEME}
        messages={MESSAGES}
        components={COMPONENTS}
        watermarkComponent={NoPanels}
        floatingGroupBounds="boundedWithinViewport"
        defaultRenderer="onlyWhenVisible"
        onReady={onReady}
      />
    </div>
  );
}

/**
 * Shows the stored layout and returns its grid. If there is none, or if it is damaged, shows the preset and returns
 * undefined.
 */
function restore(api: DockviewApi): ReturnType<typeof loadDockModel> | undefined {
  const { dockModel, layoutName } = WorkspaceStore.getState().currentConfig;
  try {
    if (dockModel) return loadDockModel(api, dockModel);
  } catch (error) {
    console.error("[workspace] autosave restore failed — building default:", error);
    api.clear();
  }
  buildPreset(api, layoutName);
  return undefined;
}
