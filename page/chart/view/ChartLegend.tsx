import { ChartToolsStore, QUICK_INDICATORS } from "../../state/workspace/chart-tools-store";
import type { ChartOverlayProps } from "../contract";
import styles from "./ChartLegend.module.css";
import { ChartSlots } from "./ChartSlots";

/** What is drawn besides the price. */
export function ChartLegend({ chart }: { chart: ChartOverlayProps }) {
  const quick = ChartToolsStore((state) => state.indicators);
  return (
    <div className={styles.legend}>
      <span className={styles.title}>Indikatoren:</span>
      {quick.map((id) => (
        <span key={id} className={styles.chip}>
          <Colour of={QUICK_INDICATORS.find((indicator) => indicator.id === id)?.color} />
          {id.toUpperCase().replace("-", " ")}
        </span>
      ))}
      <ChartSlots place="legend" chart={chart} />
    </div>
  );
}

const FALLBACK_COLOUR = "#9aa4b2";

export const Colour = ({ of: colour = FALLBACK_COLOUR }: { of?: string | undefined }) => (
  <span className={styles.colour} style={{ background: colour }} />
);
