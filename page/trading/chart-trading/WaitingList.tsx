import { useState } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import type { LineGroup } from "../../chart/line-groups";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { useT } from "../../texts";
import { Button, formatSize } from "../../ui";
import { WaitingLevels } from "../chart-lines/WaitingLevels";
import { sideText } from "./actions";
import type { ChartDesk } from "./chart-desk";
import { positionKey } from "./drafts";
import { PositionStops } from "./PositionStops";
import styles from "./TradeBox.module.css";

interface Props {
  desk: ChartDesk;
  chart: ChartOverlayProps;
  positions: readonly CryptoPosition[];
}

const LISTED: readonly LineGroup[] = ["draft", "cryptoTpsl", "futuresOrders", "spot"];

/** Lists the user's orders and stops on a chart without candles, so that they can still be changed and cancelled. */
export function WaitingList({ desk, chart, positions }: Props) {
  const t = useT();
  const shown = chart.exchangeRecord(({ lines }) => lines);
  const [asked, setAsked] = useState<string | null>(null);
  const levels = LISTED.flatMap((group) => Object.values(shown).flatMap(({ lines }) => lines[group] ?? []));
  const own = levels.filter(({ onRemove, draggable }) => onRemove || draggable);
  const position = positions.find((one) => positionKey(one) === asked);
  if (own.length === 0 && positions.length === 0) return null;
  return (
    <section className={styles.waiting} aria-label={t("chartOrder.wartend")}>
      {positions.map((one) => (
        <div key={positionKey(one)} className={styles.position}>
          <b>
            {sideText(one.holdSide)} {formatSize(one.size, 6)}
          </b>
          <Button size="small" title={t("positions.kryptoSlTpTitel")} onClick={() => setAsked(positionKey(one))}>
            SL/TP
          </Button>
        </div>
      ))}
      <WaitingLevels levels={own} market={positions[0]?.markPrice} onTyping={desk.setTyping} />
      {position && <PositionStops exchange={desk.place.exchange} position={position} onClose={() => setAsked(null)} />}
    </section>
  );
}
