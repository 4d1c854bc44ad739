import { useLasting } from "../../state/use-lasting";
import { ChartToolsStore, QUICK_INDICATORS } from "../../state/workspace/chart-tools-store";
import { useT } from "../../texts";
import type { ChartOverlayProps } from "../contract";
import styles from "./ChartLegend.module.css";
import { ChartSlots } from "./ChartSlots";

/** The row below the chart. It lists the indicators, and says which of them still lack older candles. */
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
      <LackingBars chart={chart} />
    </div>
  );
}

/** How long to wait before saying that older bars are being loaded. Usually, they arrive sooner. */
const PATIENCE_MS = 1500;

function LackingBars({ chart }: { chart: ChartOverlayProps }) {
  const t = useT();
  const lacking = Object.entries(chart.lackingStore());
  const isComing = lacking.some(([, state]) => state === "coming");
  const isLate = useLasting(PATIENCE_MS, isComing);
  return lacking.map(
    ([name, state]) =>
      (isLate || state === "none") && (
        <span key={name} className={styles.chip} role="status">
          {t(`chart.lackingBars.${state}`, { name, timeframe: chart.timeframe })}
        </span>
      ),
  );
}

const FALLBACK_COLOUR = "#9aa4b2";

export const Colour = ({ of: colour = FALLBACK_COLOUR }: { of?: string | undefined }) => (
  <span className={styles.colour} style={{ background: colour }} />
);
