import { useT } from "../../../texts";
import { Badge, formatPrice } from "../../../ui";
import type { WhaleIntent } from "../protocol/trade-intent";
import { visible } from "../visible-text";
import styles from "./WhaleAlarm.module.css";

/** Shows the amount, the stop and the target of a proposed trade, and whether it uses real money. */
export function IntentTerms({ intent }: { intent: WhaleIntent }) {
  const t = useT();
  const { symbol, modus, betrag_cents, sl_bp, tp_bp, verbindung_id, intent_id } = intent;
  const isLive = modus === "live";
  return (
    <>
      <header className={styles.heading}>
        <h3>
          {t("whale.meldungTitel")} — {symbol}
        </h3>
        <Badge tone={isLive ? "danger" : "warning"}>{t(isLive ? "whale.modusLive" : "whale.modusPaper")}</Badge>
      </header>
      <dl className={styles.terms}>
        <dt>{t("whale.betrag")}</dt>
        <dd>{hundredths(betrag_cents)} USDT</dd>
        <dt>{t("whale.stop")}</dt>
        <dd data-tone="down">{hundredths(sl_bp)} %</dd>
        <dt>{t("whale.ziel")}</dt>
        <dd data-tone="up">{hundredths(tp_bp)} %</dd>
        <dt>{t("whale.verbindung")}</dt>
        <dd>{visible(verbindung_id)}</dd>
        <dt>{t("whale.meldungId")}</dt>
        <dd>{visible(intent_id)}</dd>
      </dl>
    </>
  );
}

const hundredths = (value: number) => formatPrice(value / 100, 2);
