import { useCallback, useEffect, useRef } from "react";
import { usePanelFits } from "../../../controls/panel-fit";
import { SymbolPicker } from "../../../controls/SymbolPicker";
import { useNameOfAccount } from "../../../state/accounts/account-name";
import { updateNow } from "../../../state/accounts/account-news";
import { BrokerStore } from "../../../state/accounts/broker-store";
import { SettingsStore } from "../../../state/settings-store";
import { useOpenTicket } from "../../../state/trade-route/open-tickets";
import { QuickOrderStore } from "../../../state/trade-route/quick-order";
import type { Connection } from "../../../state/types";
import type { LinkedSymbol } from "../../../state/workspace/panel-links";
import { useT } from "../../../texts";
import { formatMoney, Panel, Segmented } from "../../../ui";
import { dropQuestion } from "../../commands/ask-first";
import { dropFault, tellFault } from "../../commands/tell-outcome";
import styles from "../../Ticket.module.css";
import { TicketHeader } from "../../TicketHeader";
import { useQuickTrades } from "../../use-quick-trades";
import { ClassicForm } from "./ClassicForm";
import { OrderButtons } from "./OrderButtons";
import type { OrderPricesStore } from "./order-prices";
import { directionOf, previewOrder } from "./order-ticket";
import { QuoteLine } from "./QuoteLine";
import { RiskForm } from "./RiskForm";
import { type PressedOrder, submitMtOrder } from "./submit-order";
import { changeTicketForm, showTicketForm, type TicketForm, useTicketForm } from "./ticket-forms";
import { useForCharts, usePanelOnCharts } from "./ticket-on-charts";
import { type TicketSource, useMargins, useMoveValue, useOrderPrices, useSymbolRecord, useTicket } from "./use-ticket";

export interface MtTradePanelProps {
  panelId: string;
  link: LinkedSymbol;
  /** Null if there is no account. The panel then shows demo prices, and sends nothing. */
  targetConnection: Connection | null;
  /**
   * True if this account was once the only one for the symbol, and the panel keeps it although there are others now.
   */
  isHeld?: boolean;
  /** Lets the user choose the account again. Undefined if there is nothing to choose. */
  onAskAgain?: (() => void) | undefined;
}

/** The ticket for market orders on a MetaTrader account. Only small parts of it render with each price. */
export function MtTradePanel({ panelId, link, targetConnection: connection, isHeld, onAskAgain }: MtTradePanelProps) {
  const t = useT();
  const { symbol, setSymbol } = link;
  const mode = SettingsStore((state) => state.tradeMode);
  const hasActiveBroker = BrokerStore((state) => state.activeBroker !== null);
  const connectionId = connection?.id ?? null;
  const prices = useOrderPrices(connectionId, symbol, panelId);
  const record = useSymbolRecord(connectionId, symbol);
  const isRisk = mode === "risk";
  const hasRoom = usePanelFits();
  const source: TicketSource = { panelId, symbol, connection, record, prices };
  const { direction, linesShown } = useTicketForm(source);
  useEffect(() => showTicketForm({ panelId, symbol, connection, prices }), [panelId, symbol, connectionId, prices]);
  useOpenTicket({ panelId, symbol, account: connectionId });
  useForCharts(source);
  const isInUse = usePanelOnCharts(symbol) === panelId;
  useMargins(prices, connectionId, symbol, isRisk && linesShown);
  useMoveValue(prices, connectionId, symbol, record);

  const change = (patch: Partial<TicketForm>) => {
    dropFault(panelId);
    changeTicketForm(source, patch);
  };

  const ticketRef = useRef<HTMLDivElement>(null);
  const lostLevel = useRef<string | null>(null);
  const onLost = useCallback(
    (why: string | null) => {
      // Don't rely on `change` for this: a field that is emptied after an unreadable number changes no stop or target.
      if (lostLevel.current !== null) dropFault(panelId);
      lostLevel.current = why;
    },
    [panelId],
  );
  const submit = (side: "buy" | "sell", how: { isShortcut?: boolean; asked?: PressedOrder } = {}) => {
    if (!hasRoom) {
      tellFault(panelId, t("trade.panelTooSmall"));
      return;
    }
    updateNow();
    if (connection && lostLevel.current !== null) {
      tellFault(panelId, lostLevel.current);
      return;
    }
    if (connection && isRisk) change({ direction: directionOf(side) });
    const onWanted = (asked: PressedOrder) => latestSubmit.current(asked.side, { asked });
    void submitMtOrder({ side, source, onWanted, ...how });
  };
  // If the user confirms a warning, the newest `submit` must run, because the ticket may have changed since the warning
  // appeared.
  const latestSubmit = useRef(submit);
  latestSubmit.current = submit;
  useEffect(() => {
    return () => {
      dropQuestion(panelId);
      dropFault(panelId);
    };
  }, [panelId, connectionId, symbol]);
  const takesQuickTrades = useQuickTrades(panelId, ticketRef, (side) => submit(side, { isShortcut: true }));

  return (
    <Panel>
      <TicketHeader panelId={panelId} connection={connection} isHeld={isHeld} onAskAgain={onAskAgain}>
        <Balance prices={prices} />
      </TicketHeader>
      <div ref={ticketRef} className={styles.ticket} data-tour={panelId === "trade" ? "trade" : undefined}>
        <div className={styles.form}>
          {connection && !connection.local && <p className={styles.hint}>{t("trade.remoteRelayNote")}</p>}
          <Segmented
            fill
            label={t("trade.title")}
            value={mode}
            onChange={(next) => {
              // Remove the message about the other form's fields.
              dropFault(panelId);
              SettingsStore.getState().setTradeMode(next);
            }}
            options={[
              { value: "risk", label: t("trade.modeRisk") },
              { value: "classic", label: t("trade.modeClassic") },
            ]}
          />
          <p className={styles.hint}>{t(isRisk ? "trade.modeRiskHint" : "trade.modeClassicHint")}</p>
          <div className={styles.halves}>
            <SymbolPicker
              value={symbol}
              accountId={connectionId}
              allowFreeText={!hasActiveBroker}
              onSelect={({ symbol: picked, ...account }) => setSymbol(picked, account)}
              onSelectFree={(typed) => setSymbol(typed, null)}
            />
            <Segmented
              fill
              label={t("trade.sltp.direction")}
              value={direction}
              onChange={(next) => change({ direction: next })}
              options={[
                { value: "long", label: t("trade.sltp.long") },
                { value: "short", label: t("trade.sltp.short") },
              ]}
            />
          </div>
          {isRisk ? (
            <RiskForm source={source} onChange={change} />
          ) : (
            <ClassicForm source={source} onChange={change} onLost={onLost} />
          )}
        </div>
        <footer className={styles.footer}>
          <QuoteLine source={source} />
          <OrderButtons panelId={panelId} source={source} onOrder={submit} />
        </footer>
      </div>
      {/* Offer quick trades only while the chart shows this ticket's levels, so that the user sees them. */}
      {takesQuickTrades && isInUse && <ForToolbar source={source} />}
    </Panel>
  );
}

function Balance({ prices }: { prices: OrderPricesStore }) {
  const t = useT();
  const balance = prices((state) => state.balance);
  if (balance === null) return null;
  return (
    <span className={styles.balance}>
      {t("trade.balanceLabel")} <b>{formatMoney(balance)}</b>
    </span>
  );
}

/** Tells the buttons outside the panel which orders they would send. */
function ForToolbar({ source }: { source: TicketSource }) {
  const { symbol, connection } = source;
  const ticket = useTicket(source);
  const account = useNameOfAccount(connection?.id, "");
  const buy = previewOrder("buy", ticket)?.volume ?? null;
  const sell = previewOrder("sell", ticket)?.volume ?? null;
  useEffect(
    () => QuickOrderStore.setState({ order: { symbol, account, lots: { buy, sell } } }),
    [symbol, account, buy, sell],
  );
  useEffect(() => () => QuickOrderStore.setState({ order: null }), []);
  return null;
}
