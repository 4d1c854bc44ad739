import { ChartToolsStore } from "../../state/workspace/chart-tools-store";
import styles from "../ChartPanel.module.css";
import { useCanDraw } from "../overlays";

/** How the active drawing tool is used. */
export function DrawingHint() {
  const tool = ChartToolsStore((state) => state.drawingTool);
  const canDraw = useCanDraw();
  if (tool === "none" || !canDraw) return null;
  const isLine = tool === "horizontal";
  return (
    <div className={styles.badge}>
      <span>
        <b>{isLine ? "Horizontale" : tool}</b> aktiv — {isLine ? "Klick legt Linie an" : "Ziehen zum Zeichnen"} · ESC
        abbrechen
      </span>
    </div>
  );
}
