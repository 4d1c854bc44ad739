import { ChartToolsStore } from "../../state/workspace/chart-tools-store";
import styles from "../ChartPanel.module.css";
import { drawingPointCount } from "../drawings/drawing";

export function DrawingHint() {
  const tool = ChartToolsStore((state) => state.drawingTool);
  if (tool === "none") return null;
  const isClick = drawingPointCount(tool) === 1;
  return (
    <div className={styles.badge}>
      <span>
        <b>{tool === "horizontal" ? "Horizontale" : tool}</b> aktiv —{" "}
        {isClick ? "Klick legt Linie an" : "Ziehen zum Zeichnen"} · ESC abbrechen
      </span>
    </div>
  );
}
