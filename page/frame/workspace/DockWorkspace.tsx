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

/** The kit fails on a content that it finds no component for, such as that of a newer version's layout. */
const COMPONENTS: Record<string, FunctionComponent<IDockviewPanelProps>> = new Proxy({}, { get: () => DockPanel });

const say = (key: string) => (name: string) => text(`mode.${key}`, { name });
/** What the kit tells a screen reader. */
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

/** Panels in tabbed groups beside and below each other. */
export function DockWorkspace() {
  const dock = useRef<DockviewApi | null>(null);
  const fitting = useRef<DockFit | null>(null);
  const place = useRef<HTMLDivElement>(null);
  const withdraw = useRef<() => void>(() => {});

  const onReady = ({ api }: DockviewReadyEvent) => {
    if (!place.current) return;
    dock.current = api;
    // The kit looks for the front tab once. Titles are drawn later, and change, also those before it; the bar becomes
    // narrower with the window, and by the kit's own list of the tabs that have no room.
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
      // Whoever brings a chart to the front looks at it.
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
  // The layout effect ends before the kit disposes itself, so the last arrangement can still be read.
  useLayoutEffect(() => () => withdraw.current(), []);

  // The kit names a tab's button once, and again only when the title changes.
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
    // A damaged layout must not cost the user the one on the screen.
    if (dock.current && isRecord(detail?.dockModel) && dockPanelCount(detail.dockModel))
      fitting.current?.arrangedAs(loadDockModel(dock.current, detail.dockModel));
  });
  useEvent(
    "brantel:open-panel",
    ({ id, symbol, account }) => dock.current && openDockPanel(dock.current, id, symbol, account),
  );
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

/** Answers the stored arrangement, if there is one. */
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
