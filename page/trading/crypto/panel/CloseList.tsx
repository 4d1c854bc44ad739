import { useState } from "react";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { useT } from "../../../texts";
import { formatPrice, formatProfit, Notice } from "../../../ui";
import { useEinstiege } from "../entries/use-einstiege";
import { formatLeverage } from "../figures";
import { RunLines } from "../maker/RunLines";
import { MakerEntryStore } from "../maker-store";
import { allPositions, livePositionPnl } from "../positions/position-figures";
import { TranchenStore } from "../tranchen-view-store";
import { CloseControls, type CloseControlsProps } from "./CloseControls";
import styles from "./CryptoPanel.module.css";
import type { AskedClose } from "./close-quantity";
import { baseCoinOf } from "./crypto-ticket";
import { colourOf } from "./Figures";
import { positionsOf } from "./FuturesAccount";
import type { FormProps } from "./form-props";
import { MakerCloseChoice } from "./MakerBox";
import { type CryptoSource, type DeskNow, useTicket } from "./order-desk";
import { TrancheRows } from "./TrancheRows";

/** Lists the open positions of the pair, with the buttons that close them. */
export function CloseList({ source, desk, onChange }: FormProps & { desk: DeskNow }) {
  const [asked, setAsked] = useState<AskedClose | null>(null);
  const { exchange, pair } = source;
  const isMaker = MakerEntryStore(({ e }) => e.aktivSchliessen);
  const hasTranches = TranchenStore((state) => state.aktiv);
  const entries = useEinstiege(exchange, pair, hasTranches);
  const open = positionsOf(source);
  if (open.length === 0) return <NoPosition source={source} />;
  return (
    <>
      {isMaker && <MakerCloseChoice />}
      {open.map((position) => (
        <Row
          key={position.holdSide}
          source={source}
          position={position}
          desk={desk}
          asked={asked}
          onAsk={setAsked}
          onChange={onChange}
        />
      ))}
      {hasTranches && entries.art === "nicht_verfuegbar" && <Unavailable />}
      {hasTranches &&
        entries.art === "da" &&
        open.map((position) => (
          <TrancheRows key={position.holdSide} source={source} position={position} entries={entries.antwort} />
        ))}
    </>
  );
}

/** Says that the pair has no position, or that the positions aren't known. */
function NoPosition({ source }: { source: CryptoSource }) {
  const t = useT();
  const { positions, positionsState, exchangeName: exchange, pair: symbol } = source;
  if (allPositions(positions)) return <p className={styles.note}>{t("cryptoTrade.noPositions", { symbol })}</p>;
  const state = positionsState === "loading" ? "loading" : "unavailable";
  return (
    <Notice tone={state === "loading" ? "neutral" : "warning"}>{t(`positionStatus.${state}`, { exchange })}</Notice>
  );
}

function Unavailable() {
  const t = useT();
  return <p className={styles.note}>{t("tranchen.quelleFehlt")}</p>;
}

function Row(props: CloseControlsProps & { position: CryptoPosition }) {
  const t = useT();
  const { source, position } = props;
  const { mark, rule } = useTicket(source);
  const { holdSide, size, leverage, available, openPriceAvg } = position;
  const result = livePositionPnl(position, mark);
  return (
    <section className={styles.box}>
      <div className={styles.line}>
        <b className={colourOf(holdSide === "long" ? 1 : -1)}>
          {t(`trade.sltp.${holdSide}`)} {size} · {formatLeverage(leverage)}×
        </b>
        <span>
          uPL <b className={colourOf(result)}>{formatProfit(result)}</b>
        </span>
      </div>
      <span className={styles.note}>
        {t("cryptoTrade.closeOpen", { menge: available, coin: baseCoinOf(source) })} · {t("positions.entry")}{" "}
        {formatPrice(openPriceAvg, rule?.pricePrecision)}
      </span>
      <RunLines exchange={source.exchange} position={position} />
      <CloseControls {...props} />
    </section>
  );
}
