import { type ReactNode, useEffect, useRef } from "react";
import { LinkGroupDot } from "../../controls/LinkGroupDot";
import { SymbolPicker } from "../../controls/SymbolPicker";
import { BrokerStore } from "../../state/accounts/broker-store";
import { SettingsStore } from "../../state/settings-store";
import type { Connection } from "../../state/types";
import { useLinkedSymbol } from "../../state/workspace/panel-links";
import { useT } from "../../texts";
import { Panel, PanelHeader, Segmented } from "../../ui";
import { useQuickTrades } from "../use-quick-trades";
import { AccountBox } from "./AccountBox";
import { ClassicForm } from "./ClassicForm";
import { targetOf } from "./command-target";
import styles from "./MtTradePanel.module.css";
import { OrderButtons } from "./OrderButtons";
import { OrderDraftStore } from "./order-draft-store";
import { isSubmitting, showOrderFeedback } from "./order-runs";
import { classicLot, directionOf, midOf } from "./order-ticket";
import { QuoteLine } from "./QuoteLine";
import { RiskForm } from "./RiskForm";
import { sizeByRisk } from "./risk-lot";
import { firstGuideLines } from "./stop-behind-swing";
import { submitMtOrder } from "./submit-order";
import { SwingLevelsStore, swingLevelsOf } from "./swing-levels-store";
import { changeTicketForm, type TicketForm, useTicketForm } from "./ticket-forms";
import { type TradeDirection, TradeLinesStore, tradeLinesOf } from "./trade-lines-store";
import { hasUnreadableField } from "./unreadable-field";
import { type TicketSource, ticketOf, useMargins, useOrderPrices, useSymbolRecord, useTicket } from "./use-ticket";

export interface MtTradePanelProps {
  panelId?: string;
  /** Null without any account: the panel then shows demo prices and sends nothing. */
  targetConnection: Connection | null;
  /** Stands above the ticket. */
  bar?: ReactNode;
}

/** Market orders on a MetaTrader account, sized by risk or by hand. Nothing in here renders for a tick but small parts. */
export function MtTradePanel({ panelId = "trade", targetConnection: connection, bar }: MtTradePanelProps) {
  const t = useT();
  const { symbol, setSymbol } = useLinkedSymbol(panelId, "XAUUSD");
  const mode = SettingsStore((state) => state.tradeMode);
  const hasActiveBroker = BrokerStore((state) => state.activeBroker !== null);
  const linesShown = TradeLinesStore((state) => tradeLinesOf(state, symbol).shown);
  const form = useTicketForm(panelId);
  const connectionId = connection?.id ?? null;
  const prices = useOrderPrices(connectionId, symbol, panelId);
  const record = useSymbolRecord(connectionId, symbol);
  const isRisk = mode === "risk";
  const source: TicketSource = { mode, symbol, form, connection, record, prices };
  useMargins(prices, connectionId, symbol, isRisk && linesShown);

  const change = (patch: Partial<TicketForm>) => changeTicketForm(panelId, patch);
  const { direction } = form;
  useEffect(() => {
    // The chart marks the side that this panel shows.
    if (isRisk && linesShown) TradeLinesStore.getState().setDirection(symbol, direction);
  }, [isRisk, linesShown, symbol, direction]);

  const showLines = () => {
    const { prices: now, terms } = ticketOf(source);
    if (!now.quote) return;
    const swings = swingLevelsOf(SwingLevelsStore.getState(), symbol);
    const first = firstGuideLines(symbol, midOf(now.quote), swings, terms.digits);
    TradeLinesStore.getState().show(symbol, { ...first, direction });
  };

  const ticketRef = useRef<HTMLDivElement>(null);
  const submit = (side: "buy" | "sell") => {
    // Nothing below may touch the feedback of an order on its way: it is what keeps a second one back.
    if (isSubmitting(panelId)) return;
    const ticket = ticketOf(source);
    if (connection && hasUnreadableField(ticketRef.current)) {
      showOrderFeedback(panelId, { art: "error", text: t("trade.riskCannotTrade") });
      return;
    }
    if (connection && isRisk) change({ direction: directionOf(side) });
    void submitMtOrder(panelId, side, connection && targetOf(connection), ticket);
  };
  useQuickTrades(panelId, submit);

  return (
    <Panel>
      {bar}
      <PanelHeader title={t("trade.title")} actions={<LinkGroupDot panelId={panelId} />} />
      <div ref={ticketRef} className={styles.ticket} data-tour={panelId === "trade" ? "trade" : undefined}>
        <div className={styles.form}>
          <AccountBox connection={connection} prices={prices} />
          <Segmented
            fill
            label={t("trade.title")}
            value={mode}
            onChange={SettingsStore.getState().setTradeMode}
            options={[
              { value: "risk", label: t("trade.modeRisk") },
              { value: "classic", label: t("trade.modeClassic") },
            ]}
          />
          <p className={styles.hint}>{t(isRisk ? "trade.modeRiskHint" : "trade.modeClassicHint")}</p>
          <div className={styles.row}>
            <span className={styles.label}>{t("trade.symbol")}</span>
            <SymbolPicker
              value={symbol}
              allowFreeText={!hasActiveBroker}
              onSelect={({ symbol: picked, connectionId: id, broker, platform }) => {
                // Bound first: the panel must not ask in between which account is meant.
                BrokerStore.getState().setBinding(picked, { connectionId: id, broker, platform });
                setSymbol(picked);
              }}
              onSelectFree={(typed) => {
                BrokerStore.getState().clearBinding(typed);
                setSymbol(typed);
              }}
            />
          </div>
          <DirectionChoice value={direction} onChange={(next) => change({ direction: next })} />
          {isRisk ? (
            <RiskForm source={source} onChange={change} onShowLines={showLines} />
          ) : (
            <ClassicForm source={source} onChange={change} />
          )}
        </div>
        <footer className={styles.footer}>
          <QuoteLine source={source} />
          <OrderButtons panelId={panelId} source={source} onOrder={submit} />
        </footer>
      </div>
      <PublishedVolume source={source} />
    </Panel>
  );
}

function DirectionChoice({ value, onChange }: { value: TradeDirection; onChange: (value: TradeDirection) => void }) {
  const t = useT();
  return (
    <div className={styles.row}>
      <span className={styles.label}>{t("trade.sltp.direction")}</span>
      <Segmented
        fill
        label={t("trade.sltp.direction")}
        value={value}
        onChange={onChange}
        options={[
          { value: "long", label: t("trade.sltp.long") },
          { value: "short", label: t("trade.sltp.short") },
        ]}
      />
    </div>
  );
}

/** Tells the chart the lots, for the money beside its lines. */
function PublishedVolume({ source }: { source: TicketSource }) {
  const ticket = useTicket(source);
  const { symbol, form, mode, lines } = ticket;
  const ofRisk = () => (lines.shown ? sizeByRisk(form.direction, ticket).lot : null);
  const volume = (mode === "risk" ? ofRisk() : classicLot(form.lot)) ?? 0;
  useEffect(() => OrderDraftStore.getState().setVolume(symbol, volume), [symbol, volume]);
  return null;
}
