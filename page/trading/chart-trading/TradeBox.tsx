import type { ChartOverlayProps } from "../../chart/contract";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { useT } from "../../texts";
import { Button, Notice } from "../../ui";
import { oppositeSide } from "../crypto/orders/order-lines";
import { accountLeverage } from "../crypto/panel/crypto-ticket";
import { type ChartTradeAction, isAsked, questionOf, type SentAction } from "./actions";
import { positionHint } from "./amount";
import type { ChartDesk } from "./chart-desk";
import { DraftForm } from "./DraftForm";
import styles from "./TradeBox.module.css";
import { tradedAccount } from "./traded-account";
import type { TypedAmount } from "./use-amount";
import { WaitingList } from "./WaitingList";

interface Props {
  desk: ChartDesk;
  amount: TypedAmount;
  chart: ChartOverlayProps;
  /** Null while the positions are unknown. */
  positions: readonly CryptoPosition[] | null;
}

/**
 * Shows the order that the user is preparing, or the question before an order is sent. The box is always at the bottom
 * of the chart.
 */
export function TradeBox({ desk, amount, chart, positions }: Props) {
  const t = useT();
  const { draft, pending, market } = desk.state();
  if (pending) return <Question desk={desk} action={pending} chart={chart} />;
  return (
    <div className={styles.box}>
      {(market.bestand === "fehler" || market.isPlansUnknown) && (
        <Notice tone="warning">{t("chartOrder.bestandFehler")}</Notice>
      )}
      {!chart.hasCandles && <WaitingList desk={desk} chart={chart} positions={positions ?? []} />}
      {draft && <DraftForm desk={desk} draft={draft} amount={amount} chart={chart} positions={positions} />}
    </div>
  );
}

function Question({ desk, action, chart }: Pick<Props, "desk" | "chart"> & { action: ChartTradeAction }) {
  const t = useT();
  const { isBusy: isSending, market } = desk.state();
  // A question about a waiting order can be answered even while the chart is sending another order.
  const isBusy = isSending && !isAsked(action);
  const { pricePrecision, quantityPrecision = 4 } = market.rule ?? {};
  const names = {
    symbol: desk.place.pair,
    boerse:
      action.art === "handeln"
        ? tradedAccount(chart.crypto.exchangeName, market.account, action.seite)
        : chart.crypto.exchangeName,
    pricePrecision,
    quantityPrecision,
  };
  const hint =
    action.art === "handeln"
      ? positionHint(Number(action.menge), desk.price(), accountLeverage(market.account, action.seite))
      : "";
  const cancels = isAsked(action) && action.ton === "danger";
  // "Yes, execute" would sound as if the order were executed instead of cancelled.
  const yes = t(cancels ? "cryptoLevelLines.yes" : "chartOrder.bestaetigen");
  return (
    <div className={styles.box}>
      <section className={styles.card} aria-label={yes}>
        <p>{questionOf(action, names, hint)}</p>
        <div className={styles.buttons}>
          <Button disabled={isBusy} onClick={() => desk.dropPending()}>
            {t("makerLauf.nein")}
          </Button>
          <Button
            variant={isAsked(action) ? action.ton : buysWith(action) ? "buy" : "sell"}
            busy={isBusy}
            onClick={() => desk.confirm()}
          >
            {yes}
          </Button>
        </div>
      </section>
    </div>
  );
}

/** Returns true if the action buys. Closing a short position buys, too. */
function buysWith(action: SentAction): boolean {
  if (action.art === "schliessen") return action.holdSide === "short";
  const closes = action.art === "planSetzen" && action.aktion === "close";
  return (closes ? oppositeSide(action.seite) : action.seite) === "long";
}
