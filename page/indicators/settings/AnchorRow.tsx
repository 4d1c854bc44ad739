import { Button } from "../../ui";
import type { IndicatorValue } from "../catalogue";
import styles from "./IndicatorSettings.module.css";

const ANCHORED = ["vwap", "vwap_bands"];

export const canPickAnchor = (defId: string, params: Readonly<Record<string, IndicatorValue>>) =>
  ANCHORED.includes(defId) && params.anker === "manuell";

/** From which candle on a VWAP counts, and the way to choose it in the chart. */
export const AnchorRow = ({ time, onPick }: { time: IndicatorValue | undefined; onPick: () => void }) => (
  <div className={styles.row}>
    <span>Anker: {typeof time === "number" ? formatAnchor(time) : "noch nicht gesetzt"}</span>
    <Button onClick={onPick}>Im Chart setzen</Button>
  </div>
);

const formatAnchor = (seconds: number) =>
  new Date(seconds * 1000).toLocaleString("de-CH", {
    day: "2-digit",
    month: "2-digit",
    year: "numeric",
    hour: "2-digit",
    minute: "2-digit",
  });
