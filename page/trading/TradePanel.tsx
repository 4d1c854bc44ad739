import type { ReactNode } from "react";
import { LinkGroupDot } from "../controls/LinkGroupDot";
import { findBrokerSymbolMatch } from "../feeds/chart-data/broker-symbols";
import { useKnownAccounts } from "../feeds/use-known-accounts";
import { noAccountText, useAccountsKnown } from "../state/accounts/accounts-known";
import { BrokerStore } from "../state/accounts/broker-store";
import { useAccountKey } from "../state/accounts/identity";
import { AuthStore } from "../state/server/auth-store";
import { useHasSessionEnded } from "../state/server/use-server-status";
import { type LinkedSymbol, useLinkedSymbol } from "../state/workspace/panel-links";
import { notePanelUsed } from "../state/workspace/used-panels";
import { useT } from "../texts";
import { Button, EmptyState, LoadingState, Panel, PanelHeader } from "../ui";
import { AccountQuestion } from "./AccountQuestion";
import { CryptoTradePanel } from "./crypto/panel/CryptoTradePanel";
import { MtTradePanel } from "./metatrader/ticket/MtTradePanel";
import styles from "./TradePanel.module.css";
import { isMainTradePanel, usePanelConnection } from "./use-panel-connection";

/** Finds out which account or exchange trades the panel's symbol, asks when several could be meant, and shows its ticket. */
export function TradePanel({ panelId = "trade" }: { panelId?: string }) {
  const t = useT();
  const link = useLinkedSymbol(panelId, "XAUUSD");
  const { symbol, group } = link;
  const { choice, connection, isPicked, isHeld, answer } = usePanelConnection(panelId, symbol, group);
  const account = useAccountKey(connection?.id ?? null);
  const activeId = BrokerStore((state) => state.activeBroker?.id ?? null);
  const hasConnections = BrokerStore((state) => state.connections.length > 0);
  const isMain = isMainTradePanel(panelId);
  const hasSessionEnded = useHasSessionEnded();

  if (choice.art === "frage" && !connection)
    return (
      <WithoutTicket panelId={panelId}>
        <AccountQuestion
          symbol={symbol}
          choice={choice}
          onAnswer={answer}
          onAlways={(account) => link.setSymbol(symbol, account)}
        />
      </WithoutTicket>
    );
  if (!hasConnections && activeId === null)
    return <MtTradePanel panelId={panelId} link={link} targetConnection={null} />;
  const hasNone = choice.art === "keine" || choice.art === "unbekannt";
  // The ticket of an account that isn't the page's yet would show the figures of another one.
  if (hasNone || !connection || (isMain && activeId !== connection.id))
    return (
      <WithoutTicket panelId={panelId}>
        {hasSessionEnded && !connection ? (
          <SessionEnded />
        ) : hasNone ? (
          <NoConnection link={link} isSure={choice.art === "keine"} />
        ) : (
          <LoadingState title={t("trade.checkingConnections")} />
        )}
      </WithoutTicket>
    );

  const onAskAgain = isHeld || isPicked ? () => answer(null) : undefined;
  const ticket = { panelId, link, isHeld, onAskAgain };
  const onUse = () => {
    BrokerStore.getState().holdActiveBroker();
    notePanelUsed(panelId);
  };
  return (
    <div className={styles.touched} onPointerDownCapture={onUse} onKeyDownCapture={onUse}>
      {connection.platform === "crypto" ? (
        <CryptoTradePanel {...ticket} connection={connection} />
      ) : (
        // By another account's rules an order would be many times as large.
        <MtTradePanel key={account} {...ticket} targetConnection={connection} />
      )}
    </div>
  );
}

/** Whoever has brought the panel to a group whose symbol he can't trade finds the way back where the ticket has it. */
const WithoutTicket = ({ panelId, children }: { panelId: string; children: ReactNode }) => (
  <Panel>
    <PanelHeader actions={<LinkGroupDot panelId={panelId} />} />
    {children}
  </Panel>
);

/** What trades the symbol may be an exchange, or an account that only the server reaches. */
function SessionEnded() {
  const t = useT();
  const signIn = <Button onClick={() => void AuthStore.getState().login()}>{t("news.relogin")}</Button>;
  return <EmptyState title={t("auth.sessionEnded")} hint={t("auth.sessionEndedHint")} action={signIn} />;
}

interface NoConnectionProps {
  link: LinkedSymbol;
  /** Every connection has told all its symbols. */
  isSure: boolean;
}

/** An order needs the symbol's name at the account, which may well be another one, such as XAUUSD.m. */
function NoConnection({ link: { symbol, setSymbol }, isSure }: NoConnectionProps) {
  const t = useT();
  const known = useAccountsKnown();
  const isPending = known === "coming";
  const { lists, active } = useKnownAccounts();
  const sym = findBrokerSymbolMatch(symbol, lists, active?.id)?.brokerSymbol;
  if (!isPending && sym && sym !== symbol) {
    const change = <Button onClick={() => setSymbol(sym)}>{sym}</Button>;
    return <EmptyState title={t("chart.accountSymbolHintTitle", { sym })} action={change} />;
  }
  if (isPending || !isSure) return <LoadingState title={t("trade.checkingConnections")} />;
  return <EmptyState title={t(noAccountText(known, "trade.noConnectionForSymbol"), { symbol })} />;
}
