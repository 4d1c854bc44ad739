import { formatDateTime } from "../../texts/times";
import { Button } from "../../ui";
import type { IndicatorValue } from "../catalogue";
import styles from "./IndicatorSettings.module.css";

const ANCHORED = ["vwap", "vwap_bands"];

export const canPickAnchor = (defId: string, params: Readonly<Record<string, IndicatorValue>>) =>
  ANCHORED.includes(defId) && params.anker === "manuell";

/** Shows at which candle a VWAP starts, with a button to pick another candle in the chart. */
export const AnchorRow = ({ time, onPick }: { time: IndicatorValue | undefined; onPick: () => void }) => (
  <div className={styles.row}>
    <span>Anker: {typeof time === "number" ? formatDateTime(time * 1000) : "noch nicht gesetzt"}</span>
    <Button onClick={onPick}>Im Chart setzen</Button>
  </div>
);
