import { useEffect, useRef } from "react";
import { SymbolPicker } from "../../../controls/SymbolPicker";
import { isBitgetExchange } from "../../../feeds/catalogue";
import { useAccountName } from "../../../state/accounts/account-name";
import { BrokerStore, useConnections } from "../../../state/accounts/broker-store";
import { bindingForConnection } from "../../../state/accounts/connection-rules";
import { exchangeOfConnection, toExchangeSymbol } from "../../../state/accounts/symbols/crypto-catalogue";
import { useOpenTicket } from "../../../state/trade-route/open-tickets";
import { isTradeableOn } from "../../../state/trade-route/tradability";
import { isMainTradePanel } from "../../../state/trade-route/trade-target";
import type { Connection } from "../../../state/types";
import type { LinkedSymbol } from "../../../state/workspace/panel-links";
import { useT } from "../../../texts";
import { classes, LoadingState, Notice, Panel, Segmented, Select, ToastsOf } from "../../../ui";
import { dropQuestion } from "../../commands/ask-first";
import { dropFault } from "../../commands/tell-outcome";
import ticket from "../../Ticket.module.css";
import { TicketHeader } from "../../TicketHeader";
import { useRuleOf } from "../pair/kept-rules";
import { PositionsStatusHint } from "../positions/PositionsStatusHint";
import { usePairPrices } from "../positions/pair-prices";
import { useRiskGates } from "../risk/use-risk-gates";
import { allowedSizeUnits, orderSizeUnitFor, useOrderSizeUnits } from "../size-units";
import styles from "./CryptoPanel.module.css";
import {
  type CryptoForm,
  changeCryptoForm,
  changeFormOfPair,
  cryptoFormOf,
  formOfPair,
  useCryptoForm,
  useMarket,
} from "./crypto-form";
import { firstLeverage } from "./crypto-ticket";
import { FuturesForm } from "./FuturesForm";
import type { CryptoSource, OrderDesk } from "./order-desk";
import { SpotForm } from "./SpotForm";
import { SubmitButton } from "./SubmitButton";
import { useExchangePositions, usePairMeta } from "./use-pair-data";

export interface CryptoTradePanelProps {
  panelId: string;
  connection: Connection;
  link: LinkedSymbol;
  /** True if this account was once the only one for the symbol. The panel keeps it although there are others now. */
  isHeld?: boolean;
  /** Lets the user choose the account again. Undefined if there is nothing to choose. */
  onAskAgain?: (() => void) | undefined;
}

/** The order panel for an exchange, with its spot and futures market. A price change renders only small parts again. */
export function CryptoTradePanel({ panelId, connection, link, isHeld, onAskAgain }: CryptoTradePanelProps) {
  const t = useT();
  const { symbol, setSymbol } = link;
  const nameOf = useAccountName();
  const exchange = exchangeOfConnection(connection.id) ?? "";
  const exchangeName = nameOf(connection) || t("connectDialog.providerKindCrypto");
  const pair = toExchangeSymbol(symbol, exchange);
  const unit = useUnit(connection.id);
  const form = formOfPair(useCryptoForm(panelId), pair, unit);
  const [market, setMarket] = useMarket(panelId);
  const prices = usePairPrices({ exchange, pair, market });
  const { reply: positions, state: positionsState } = useExchangePositions(exchange);
  const { meta, errorKey, reload } = usePairMeta(exchange, pair, market, ({ futures, rule }) =>
    changeCryptoForm(panelId, {
      leverage: firstLeverage(futures, cryptoFormOf(panelId).leverage, rule.maxLeverage),
    }),
  );
  const gates = useRiskGates({ exchange, exchangeName, tier: connection.tier, remembers: "view" });

  const rule = useRuleOf(exchange, pair ?? "", market);
  // If the rules can't be loaded, the stored ones are used, so that the user can still close positions and sell.
  const source: CryptoSource | null =
    pair && (meta || errorKey)
      ? {
          panelId,
          exchange,
          exchangeName,
          pair,
          market,
          unit,
          form,
          rule,
          account: meta?.futures ?? null,
          positions,
          positionsState,
          prices,
        }
      : null;
  const latest = useRef<OrderDesk>(null as never);
  latest.current = { source, gates, reload };
  const desk = useRef(() => latest.current).current;
  const change = (patch: Partial<CryptoForm>) => {
    dropFault(panelId);
    changeFormOfPair(panelId, { pair, unit }, patch);
  };
  useEffect(() => () => dropQuestion(panelId), [panelId]);
  useEffect(() => () => dropFault(panelId), [panelId, exchange, symbol, market]);
  useOpenTicket({ panelId, symbol, account: connection.id, market });

  const content = () => {
    if (!pair) return <Notice tone="warning">{t("cryptoTrade.notTradeable")}</Notice>;
    if (!source) return <LoadingState title={t("cryptoTrade.metaLoading")} />;
    const Form = market === "spot" ? SpotForm : FuturesForm;
    return (
      <>
        {errorKey && <Notice tone="danger">{t(`cryptoTrade.err.${errorKey}`, { symbol: pair })}</Notice>}
        <Form key={pair} source={source} desk={desk} onChange={change} />
      </>
    );
  };
  return (
    <Panel>
      <TicketHeader panelId={panelId} connection={connection} isHeld={isHeld} onAskAgain={onAskAgain}>
        {connection.tier === "community" && <span className={styles.tier}>{t("cryptoTrade.communityBadge")}</span>}
      </TicketHeader>
      <div className={ticket.ticket} data-tour={panelId === "trade" ? "trade" : undefined}>
        <div className={ticket.form}>
          {isMainTradePanel(panelId) && <ExchangeChoice connection={connection} link={link} />}
          <div className={ticket.halves}>
            <SymbolPicker
              value={symbol}
              accountId={connection.id}
              allowFreeText={false}
              onSelect={({ symbol: picked, ...account }) => setSymbol(picked, account)}
            />
            <Segmented
              fill
              label={t("cryptoTrade.marketAria")}
              value={market}
              onChange={setMarket}
              options={[
                { value: "spot", label: t("cryptoTrade.marketSpot") },
                { value: "futures", label: t("cryptoTrade.marketFutures") },
              ]}
            />
          </div>
          {isBitgetExchange(exchange) && (
            <p className={classes(ticket.hint, styles.spare)}>{t("cryptoTrade.sourceNote", { name: exchangeName })}</p>
          )}
          {content()}
        </div>
        {/* Show this below the form, so that no field moves when the hint appears or disappears. */}
        <PositionsStatusHint exchange={exchange} />
        <footer className={ticket.footer}>
          <ToastsOf place={panelId} closeLabel={t("common.close")} className={styles.feedback} />
          {source && (market === "spot" || form.action === "open") && <SubmitButton source={source} desk={desk} />}
        </footer>
      </div>
      {gates.dialogs}
    </Panel>
  );
}

function useUnit(connectionId: string): "usd" | "coin" {
  const unit = orderSizeUnitFor(useOrderSizeUnits(), connectionId, "crypto");
  return allowedSizeUnits("crypto").includes(unit) ? (unit as "usd" | "coin") : "usd";
}

/**
 * Lets the user choose an exchange. An exchange that can't be reached or doesn't list the pair can't be chosen, because
 * the panel couldn't trade the pair there.
 */
function ExchangeChoice({ connection, link }: Pick<CryptoTradePanelProps, "connection" | "link">) {
  const { symbol, setSymbol } = link;
  const t = useT();
  const nameOf = useAccountName();
  const exchanges = useConnections().filter(({ platform }) => platform === "crypto");
  if (exchanges.length < 2) return null;
  const community = ` · ${t("cryptoTrade.communityBadge")}`;
  return (
    <Select
      layout="inline"
      // Hidden when the panel has little height, because the list of symbols also offers the exchanges.
      className={styles.spare}
      label={t("cryptoTrade.exchangeLabel")}
      value={connection.id}
      onChange={(id) => {
        const chosen = exchanges.find((other) => other.id === id);
        if (!chosen) return;
        setSymbol(symbol, bindingForConnection(chosen));
        BrokerStore.getState().setActiveBroker(chosen);
      }}
      options={exchanges.map((one) => ({
        value: one.id,
        label: nameOf(one) + (one.tier === "community" ? community : ""),
        disabled: isTradeableOn(one, symbol, {}) !== "ja",
      }))}
    />
  );
}
