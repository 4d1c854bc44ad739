import { useT } from "../../texts";
import { formatDateTime } from "../../texts/times";
import { Button } from "../../ui";
import type { IndicatorValue } from "../catalogue";
import styles from "./IndicatorSettings.module.css";

const ANCHORED = ["vwap", "vwap_bands"];

export const canPickAnchor = (defId: string, params: Readonly<Record<string, IndicatorValue>>) =>
  ANCHORED.includes(defId) && params.anker === "manuell";

/** Shows at which candle a VWAP starts, with a button to pick another candle in the chart. */
export function AnchorRow({ time, onPick }: { time: IndicatorValue | undefined; onPick: () => void }) {
  const t = useT();
  return (
    <div className={styles.row}>
      <span>Anker: {typeof time === "number" ? formatDateTime(time * 1000) : "noch nicht gesetzt"}</span>
      <Button title={t("indicators.ankerHinweis")} onClick={onPick}>
        Im Chart setzen
      </Button>
    </div>
  );
}
