import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { SymbolGroupStore } from "../../state/symbol-groups-store";
import { scheduleLayoutAutosave } from "../../state/sync/layout-autosave";
import { useEvent } from "../../state/window-events";
import { WorkspaceStore } from "../../state/workspace-store";
import { isPanelId } from "../panel-ids";
import { FloatingWindow } from "./FloatingWindow";
import styles from "./FloatWorkspace.module.css";
import {
  type Area,
  addNewPanel,
  changePanel,
  type FloatModel,
  floatLayoutFromPanels,
  floatLayoutFromPreset,
  openPanel,
  raisePanel,
  removePanel,
  repairFloatModel,
} from "./float-layout";
import { publishLayout } from "./live-layout";
import { PanelContent } from "./PanelContent";
import { NEW_PANELS, type NewPanelKind, panelsFromDockModel } from "./panel-records";

/** Every panel is a free window. */
export function FloatWorkspace() {
  const [model, setModel] = useState(firstModel);
  const latest = useRef(model);
  const read = useCallback(() => latest.current, []);
  const show = useCallback((next: FloatModel) => {
    latest.current = next;
    setModel(next);
  }, []);
  const change = useCallback(
    (next: FloatModel) => {
      show(next);
      scheduleLayoutAutosave("float", read);
    },
    [show, read],
  );
  useEffect(() => publishLayout({ mode: "float", read }), [read]);

  const layoutName = WorkspaceStore((state) => state.currentConfig.layoutName);
  const resetCounter = WorkspaceStore((state) => state.resetCounter);
  const built = useRef(`${layoutName} ${resetCounter}`);
  useEffect(() => {
    const wanted = `${layoutName} ${resetCounter}`;
    if (built.current === wanted) return;
    built.current = wanted;
    change(floatLayoutFromPreset(layoutName));
  }, [layoutName, resetCounter, change]);

  const ids = model.panels.map((panel) => panel.id).join("\n");
  useEffect(() => {
    const { registerPanel } = SymbolGroupStore.getState();
    for (const id of ids.split("\n")) if (id) registerPanel(id);
  }, [ids]);

  const addNew = (kind: NewPanelKind) => {
    const added = addNewPanel(latest.current, kind);
    SymbolGroupStore.getState().registerPanel(added.id, NEW_PANELS[kind].group);
    change(added.model);
  };
  useEvent("brantel:layout-reset", ({ name }) => WorkspaceStore.getState().applyDefaultLayout(name));
  useEvent("brantel:open-panel", ({ id }) => isPanelId(id) && change(openPanel(latest.current, id)));
  useEvent("brantel:new-chart", () => addNew("chart"));
  useEvent("brantel:new-positions", () => addNew("positions"));
  useEvent("brantel:new-trade", () => addNew("trade"));

  const { ref, area } = useArea();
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
          panel={panel}
          active={panel.z === front}
          area={area}
          onFocus={() => show(raisePanel(latest.current, panel.id))}
          onCommit={(rect) => change(changePanel(latest.current, panel.id, rect))}
          onToggleMinimise={() => change(changePanel(latest.current, panel.id, { minimized: !panel.minimized }))}
          onClose={() => change(removePanel(latest.current, panel.id))}
        >
          <PanelContent component={panel.component} instanceId={panel.id} params={panel.params} where="float" />
        </FloatingWindow>
      ))}
    </div>
  );
}

/** The stored windows, else those of the dock, else the preset's. */
function firstModel(): FloatModel {
  const { currentConfig, setFloatModel } = WorkspaceStore.getState();
  const stored = repairFloatModel(currentConfig.floatModel);
  if (stored) return stored;
  const docked = panelsFromDockModel(currentConfig.dockModel);
  const model = docked ? floatLayoutFromPanels(docked) : floatLayoutFromPreset(currentConfig.layoutName);
  queueMicrotask(() => setFloatModel(model));
  return model;
}

function useArea() {
  const ref = useRef<HTMLDivElement>(null);
  const [area, setArea] = useState<Area>({ width: 1480, height: 800 });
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
