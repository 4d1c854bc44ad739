import { X } from "lucide-react";
import type { ReactNode } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { usePanelFits } from "../../controls/panel-fit";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { useT } from "../../texts";
import { Button, formatSize, IconButton, Select, SteadyLine } from "../../ui";
import { formatCryptoPrice } from "../crypto/figures";
import type { HoldSide } from "../crypto/orders/order-lines";
import { useExchangePositions } from "../crypto/panel/use-pair-data";
import { positionNow } from "../crypto/positions/free-coins";
import { AmountField } from "./AmountField";
import { type Execution, kaufText, sideText } from "./actions";
import { parseChartAmount } from "./amount";
import type { ChartDesk } from "./chart-desk";
import { type ChartOrderDraft, CLOSE_PERCENTS, closeAmountForPercent, positionKey } from "./drafts";
import styles from "./TradeBox.module.css";
import { tradableSize } from "./tradable-size";
import { tradedAccount } from "./traded-account";
import type { TypedAmount } from "./use-amount";
import { useDraftKind } from "./use-draft-kind";

interface Props<Draft = ChartOrderDraft> {
  desk: ChartDesk;
  draft: Draft;
  amount: TypedAmount;
  chart: ChartOverlayProps;
  positions: readonly CryptoPosition[] | null;
}
type DraftOf<Art> = Extract<ChartOrderDraft, { art: Art }>;

/** The form for a new order. The user sets its price by dragging a line on the chart. */
export function DraftForm({ draft, ...props }: Props) {
  return draft.art === "oeffnen" ? <OpenDraft {...props} draft={draft} /> : <CloseDraft {...props} draft={draft} />;
}

function OpenDraft({ desk, draft, amount, chart }: Props<DraftOf<"oeffnen">>) {
  const { seite, preis } = draft;
  const { market, ausfuehrung } = desk.state();
  const kind = useDraftKind(desk, chart);
  const parsed = parseChartAmount(amount.text, seite, preis, desk.amountTerms());
  const set = () => {
    if (!parsed.ok || !kind) return;
    const menge = tradableSize(parsed.menge, market.rule);
    if (kind === "limit") desk.proposeOpening({ art: "setzen", seite, preis, menge });
    else desk.proposeOpening({ art: "planSetzen", seite, aktion: "open", trigger: preis, menge, ausfuehrung });
  };
  return (
    <DraftCard
      desk={desk}
      chart={chart}
      title={kaufText(seite)}
      side={seite}
      price={preis}
      variant={seite === "long" ? "buy" : "sell"}
      onSet={parsed.ok ? set : null}
      hint={parsed.ok ? parsed.hinweis : amount.text.trim() && <span className={styles.fault}>{parsed.grund}</span>}
    >
      <AmountField amount={amount} />
    </DraftCard>
  );
}

function CloseDraft({ desk, draft, chart, positions: listed }: Props<DraftOf<"schliessen">>) {
  const t = useT();
  const { preis, prozent } = draft;
  const { market, ausfuehrung } = desk.state();
  const kind = useDraftKind(desk, chart);
  const positions = listed?.map((one) => positionNow(desk.place.exchange, one));
  const position = positions?.find((one) => positionKey(one) === draft.positionKey);
  const share = position && closeAmountForPercent(position.available, prozent);
  const menge = share ? tradableSize(share, market.rule) : null;
  const set = () => {
    if (!position || menge === null || !kind) return;
    const { holdSide } = position;
    if (kind === "limit") desk.propose({ art: "schliessen", holdSide, preis, menge: Number(menge), prozent });
    else
      desk.proposeOpening({ art: "planSetzen", seite: holdSide, aktion: "close", trigger: preis, menge, ausfuehrung });
  };
  return (
    <DraftCard
      desk={desk}
      chart={chart}
      title={t("chartOrder.schliessen")}
      side={position?.holdSide}
      price={preis}
      variant={position?.holdSide === "short" ? "buy" : "sell"}
      isWayOut
      onSet={menge === null ? null : set}
    >
      {!positions ? (
        <UnknownPositions exchange={desk.place.exchange} />
      ) : positions.length === 0 ? (
        t("chartOrder.keinePosition")
      ) : (
        <>
          <Select
            label={t("chartOrder.schliessen")}
            hideLabel
            value={position ? positionKey(position) : null}
            options={positions.map((one) => ({
              value: positionKey(one),
              label: `${sideText(one.holdSide)} ${one.available}`,
            }))}
            onChange={(key) => desk.changeDraft((before) => ({ ...before, positionKey: key }))}
          />
          <Select
            label="%"
            hideLabel
            value={prozent}
            options={CLOSE_PERCENTS.map((value) => ({ value, label: `${value} %` }))}
            onChange={(value) => desk.changeDraft((before) => ({ ...before, prozent: value }))}
          />
          {menge !== null && <span>= {formatSize(Number(menge), market.rule?.quantityPrecision ?? 4)}</span>}
        </>
      )}
    </DraftCard>
  );
}

/** Shown instead of "no open position" while the positions are unknown, because there may be some. */
function UnknownPositions({ exchange }: { exchange: string }) {
  const t = useT();
  const { state } = useExchangePositions(exchange);
  return (
    <span>{t(state === "unavailable" ? "positionStatus.unavailable" : "positionStatus.loading", { exchange })}</span>
  );
}

const KINDS = { limit: "Limit", stop: "Stop" } as const;

interface CardProps extends Pick<Props, "desk" | "chart"> {
  title: string;
  /** The side of the position that the order opens or closes. */
  side: HoldSide | undefined;
  price: number;
  variant: "buy" | "sell";
  /**
   * True if the order closes a position. Such an order can be placed even while the pair's open orders are unknown, so
   * that the user can still get out of the position.
   */
  isWayOut?: boolean;
  /** Null while the size is missing or invalid. */
  onSet: (() => void) | null;
  /** A text that changes while the user types. Undefined if the order has none. */
  hint?: ReactNode;
  children: ReactNode;
}

function DraftCard({ desk, chart, title, side, price, variant, isWayOut = false, onSet, hint, children }: CardProps) {
  const t = useT();
  const { market, isBusy, isTyping, ausfuehrung } = desk.state();
  const kind = useDraftKind(desk, chart);
  const hasRoom = usePanelFits();
  const isUnknown = market.bestand !== "ok" && !isWayOut;
  // Who has typed a price in the list above wants that price, not the one that this button would send.
  const isOff = !onSet || !kind || !market.rule || isBusy || isTyping || isUnknown || !hasRoom;
  return (
    <div className={styles.card}>
      <div className={styles.form}>
        <strong>
          {title} {kind && KINDS[kind]} {formatCryptoPrice(price, market.rule?.pricePrecision)}
        </strong>
        <span className={styles.account}>{tradedAccount(chart.crypto.exchangeName, market.account, side)}</span>
        {children}
        {kind === "stop" && (
          <span data-tooltip={t("chartOrder.ausfuehrungTitel")}>
            <Select<Execution>
              label={t("chartOrder.ausfuehrungTitel")}
              hideLabel
              value={ausfuehrung}
              options={[
                { value: "market", label: t("chartOrder.marktAus") },
                { value: "limit", label: t("chartOrder.limitAus") },
              ]}
              onChange={(next) => desk.setExecution(next)}
            />
          </span>
        )}
        <Button variant={variant} disabled={isOff} onClick={() => onSet?.()}>
          {t(kind === "stop" ? "chartOrder.stopSetzen" : "chartOrder.setzen")}
        </Button>
        <IconButton label={t("common.cancel")} icon={<X />} onClick={() => desk.dropDraft()} />
      </div>
      {!kind && <div className={styles.hint}>{t("trade.priceWaiting")}</div>}
      {(hint !== undefined || isTyping) && (
        <SteadyLine className={styles.hint}>
          {isTyping ? <span className={styles.fault}>{t("chart.tpsl.otherPriceTyped")}</span> : hint}
        </SteadyLine>
      )}
    </div>
  );
}
