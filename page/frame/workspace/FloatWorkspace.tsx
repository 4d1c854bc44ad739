import { memo, type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { forgetPanel } from "../../state/trade-route/forget-panel";
import { useEvent } from "../../state/window-events";
import { scheduleLayoutAutosave } from "../../state/workspace/layout-autosave";
import { showInPanel } from "../../state/workspace/panel-links";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { lookAtPlaces } from "../../ui";
import { isPanelId } from "../panels";
import { FloatingWindow } from "./FloatingWindow";
import styles from "./FloatWorkspace.module.css";
import {
  addNewPanel,
  changePanel,
  type FloatModel,
  type FloatPanel,
  fitModel,
  floatLayoutFromPanels,
  floatLayoutFromPreset,
  openPanel,
  placePanel,
  raisePanel,
  removePanel,
  repairFloatModel,
} from "./float-layout";
import { joinLayout, joinMarketOnScreen, joinNewPanel } from "./join-market";
import { publishLayout, readLiveLayout } from "./live-layout";
import { PanelContent } from "./PanelContent";
import { textScale } from "./panel-needs";
import { type NewPanelKind, panelsFromDockModel } from "./panel-records";
import { useChosenPreset } from "./use-chosen-preset";
import type { Area } from "./window-rect";

/** Shows each panel in its own window, which the user can move and resize freely. */
export function FloatWorkspace() {
  const [model, setModel] = useState(firstModel);
  const { ref, area } = useArea();
  const latestArea = useRef(area);
  latestArea.current = area;
  const latest = useRef(model);
  const show = useCallback((next: FloatModel) => {
    latest.current = next;
    setModel(next);
  }, []);
  const change = (next: FloatModel) => {
    show(next);
    scheduleLayoutAutosave("float", () => readLiveLayout("float"));
  };
  // Use a layout effect, because its cleanup runs before the next workspace calls `publishLayout`.
  useLayoutEffect(() => publishLayout({ mode: "float", read: () => latest.current }), []);
  const receive = useCallback((given: FloatModel) => show(fitModel(given, latestArea.current)), [show]);
  useStoredModel(latest, receive);

  useChosenPreset((layoutName) => {
    joinLayout(layoutName);
    change(floatLayoutFromPreset(layoutName, latestArea.current));
  });

  useEffect(() => show(fitModel(latest.current, area)), [area, show]);

  useEffect(lookAtPlaces, [model, area]);

  const ids = model.panels.map((panel) => panel.id).join("\n");
  useEffect(() => {
    const { registerPanel } = SymbolGroupStore.getState();
    for (const id of ids.split("\n")) if (id) registerPanel(id);
  }, [ids]);

  // Keep the titles when another layout is loaded. A panel that is also in the new layout doesn't report its title
  // again, because panels report only changes.
  const [titles, setTitles] = useState<Record<string, string>>({});
  const retitle = useCallback((id: string, title: string) => setTitles((known) => ({ ...known, [id]: title })), []);

  const addNew = (kind: NewPanelKind) => {
    const added = addNewPanel(latest.current, kind, latestArea.current);
    joinNewPanel(added.id, shownCharts(latest.current), kind);
    change(added.model);
  };
  useEvent("brantel:load-layout", ({ dockModel }) => {
    const panels = panelsFromDockModel(dockModel);
    if (panels) change(floatLayoutFromPanels(panels, latestArea.current));
  });
  useEvent("brantel:open-panel", ({ id, symbol, account, takesFocus }) => {
    const isOpen = latest.current.panels.some((panel) => panel.id === id);
    if (!isOpen && !isPanelId(id)) return;
    if (!isOpen) joinMarketOnScreen(id, shownCharts(latest.current));
    if (symbol) showInPanel(id, symbol, account);
    const open = () => change(openPanel(latest.current, id, latestArea.current));
    if (!takesFocus) return open();
    // Render the window at once, so that it can take the focus.
    flushSync(open);
    ref.current?.querySelector(`[data-tour="${id}"]`)?.closest<HTMLElement>("section")?.focus();
  });
  useEvent("brantel:new-chart", () => addNew("chart"));
  useEvent("brantel:new-positions", () => addNew("positions"));
  useEvent("brantel:new-trade", () => addNew("trade"));

  const front = Math.max(...model.panels.map((panel) => panel.z));
  return (
    <div ref={ref} className={styles.area}>
      {model.panels.length === 0 && (
        <p className={styles.empty}>
          Kein Fenster offen. Öffne Panels über das Ansicht-Menü oder die Toolbar — im Frei-Modus schweben sie frei und
          lassen sich beliebig anordnen.
        </p>
      )}
      {model.panels.map((panel) => (
        <FloatingWindow
          key={panel.id}
          panel={{ ...panel, title: titles[panel.id] ?? panel.title }}
          active={panel.z === front}
          area={area}
          onFocus={() => show(raisePanel(latest.current, panel.id))}
          onCommit={(rect) => change(placePanel(latest.current, panel.id, rect, latestArea.current))}
          onToggleMinimise={() => change(changePanel(latest.current, panel.id, { minimized: !panel.minimized }))}
          onClose={() => {
            change(removePanel(latest.current, panel.id));
            forgetPanel(panel.id);
          }}
        >
          <WindowContent id={panel.id} component={panel.component} params={panel.params} onTitle={retitle} />
        </FloatingWindow>
      ))}
    </div>
  );
}

const shownCharts = ({ panels }: FloatModel): string[] =>
  panels.filter(({ component, minimized }) => component === "chart" && !minimized).map(({ id }) => id);

interface ContentProps extends Pick<FloatPanel, "id" | "component" | "params"> {
  onTitle(id: string, title: string): void;
}

const WindowContent = memo(function WindowContent({ id, component, params, onTitle }: ContentProps) {
  const setTitle = useCallback((title: string) => onTitle(id, title), [id, onTitle]);
  return <PanelContent component={component} instanceId={id} params={params} where="float" setTitle={setTitle} />;
});

/**
 * Returns the stored windows. If there are none, creates windows for the panels of the dock, or else for those of the
 * preset.
 */
function firstModel(): FloatModel {
  const { currentConfig, setFloatModel } = WorkspaceStore.getState();
  const stored = repairFloatModel(currentConfig.floatModel);
  if (stored?.panels.length) return stored;
  // When the user switches from the dock to windows, the dock is still on the screen at this moment, so its layout can
  // be read.
  const docked = panelsFromDockModel(readLiveLayout("dock") ?? currentConfig.dockModel);
  const room = roomBeforeMeasuring();
  const model = docked ? floatLayoutFromPanels(docked, room) : floatLayoutFromPreset(currentConfig.layoutName, room);
  queueMicrotask(() => setFloatModel(model));
  return model;
}

/**
 * Returns the space between toolbar and status bar. When the program starts, both are still missing, so their height is
 * estimated.
 */
function roomBeforeMeasuring(): Area {
  const place = document.querySelector("main");
  const { clientWidth: width, clientHeight: height } = place ?? document.documentElement;
  return width > 0 ? { width, height: place ? height : height - BARS_HEIGHT * textScale() } : UNMEASURED;
}

const BARS_HEIGHT = 56;
const UNMEASURED: Area = { width: 1480, height: 800 };

/**
 * Shows a window layout that other code has written into the store, for example when the server's copy arrives late.
 * Ignores layouts that this workspace has written itself.
 */
function useStoredModel(latest: RefObject<FloatModel>, show: (model: FloatModel) => void): void {
  useEffect(
    () =>
      WorkspaceStore.subscribe(({ currentConfig: { floatModel } }, former) => {
        if (floatModel === former.currentConfig.floatModel || floatModel === latest.current) return;
        const given = repairFloatModel(floatModel);
        if (given?.panels.length) show(given);
      }),
    [latest, show],
  );
}

function useArea() {
  const ref = useRef<HTMLDivElement>(null);
  const [area, setArea] = useState(roomBeforeMeasuring);
  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return;
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = element;
      if (width > 0) setArea((known) => (known.width === width && known.height === height ? known : { width, height }));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return { ref, area };
}
