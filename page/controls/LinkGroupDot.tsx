import type { CSSProperties } from "react";
import { LINK_GROUP_COLOURS, LINK_GROUP_LABELS, SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import styles from "./LinkGroupDot.module.css";

const HINT =
  "Panels mit gleicher Farbe teilen das Symbol. Klick wechselt die Gruppe (blau → grün → rot → gelb → keine).";

/** Shows a panel's link group in the panel's header. A click moves the panel to the next group. */
export function LinkGroupDot({ panelId }: { panelId: string }) {
  const group = SymbolGroupStore((state) => state.panelGroups[panelId] ?? "none");
  const label = LINK_GROUP_LABELS[group];
  return (
    <button
      type="button"
      className={styles.dot}
      style={{ "--group": LINK_GROUP_COLOURS[group] } as CSSProperties}
      data-group={group}
      data-tooltip={`Sync-Gruppe: ${label} — ${HINT}`}
      aria-label={`Sync-Gruppe ${label}`}
      onClick={() => SymbolGroupStore.getState().cyclePanelGroup(panelId)}
    />
  );
}
