import type { ReactNode } from "react";
import { LinkGroupDot } from "../controls/LinkGroupDot";
import { isClosedMetaTrader, useClosedMetaTraders } from "../controls/use-closed-metatraders";
import { findBrokerSymbolMatch } from "../feeds/chart-data/broker-symbols";
import { useKnownAccounts } from "../feeds/use-known-accounts";
import { useAccountName } from "../state/accounts/account-name";
import { noAccountText, useAccountsKnown } from "../state/accounts/accounts-known";
import { BrokerStore } from "../state/accounts/broker-store";
import { useAccountKey } from "../state/accounts/identity";
import { AuthStore } from "../state/server/auth-store";
import { useHasSessionEnded } from "../state/server/use-server-status";
import { isMainTradePanel } from "../state/trade-route/trade-target";
import type { TradeConnectionEntry } from "../state/trade-route/which-account";
import { type LinkedSymbol, useLinkedSymbol } from "../state/workspace/panel-links";
import { notePanelUsed } from "../state/workspace/used-panels";
import { useT } from "../texts";
import { Button, EmptyState, LoadingState, Panel, PanelHeader } from "../ui";
import { AccountQuestion } from "./AccountQuestion";
import { CryptoTradePanel } from "./crypto/panel/CryptoTradePanel";
import { MtTradePanel } from "./metatrader/ticket/MtTradePanel";
import styles from "./TradePanel.module.css";
import { usePanelConnection } from "./use-panel-connection";

/** Shows the order ticket for the panel's symbol. If several accounts are possible, first asks the user for one. */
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
  // Wait until the main panel's account is the active broker. Before that, charts may still show another account.
  if (hasNone || !connection || (isMain && activeId !== connection.id))
    return (
      <WithoutTicket panelId={panelId}>
        {hasSessionEnded && !connection ? (
          <SessionEnded />
        ) : hasNone ? (
          <NoConnection link={link} isSure={choice.art === "keine"} checked={choice.geprueft} />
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
        // The key makes React create a new ticket for another account. With the previous account's data, such as the
        // value of a price move, the new account's order could become many times too large.
        <MtTradePanel key={account} {...ticket} targetConnection={connection} />
      )}
    </div>
  );
}

/**
 * A panel without an order ticket. The button of the link group is still shown, so that the user can leave a group
 * whose symbol no account offers.
 */
const WithoutTicket = ({ panelId, children }: { panelId: string; children: ReactNode }) => (
  <Panel>
    <PanelHeader actions={<LinkGroupDot panelId={panelId} />} />
    {children}
  </Panel>
);

/**
 * Asks the user to sign in again. Without a session, the terminal can't ask the server whether one of the user's
 * accounts offers the panel's symbol.
 */
function SessionEnded() {
  const t = useT();
  const signIn = <Button onClick={() => void AuthStore.getState().login()}>{t("news.relogin")}</Button>;
  return <EmptyState title={t("auth.sessionEnded")} hint={t("auth.sessionEndedHint")} action={signIn} />;
}

interface NoConnectionProps {
  link: LinkedSymbol;
  /** True if it is certain that no connected account offers the symbol. */
  isSure: boolean;
  checked: readonly TradeConnectionEntry[];
}

/**
 * Tells the user that no account offers the symbol. If an account has the symbol under another name, such as XAUUSD.m,
 * a button switches the panel to that name, because orders need the account's own name.
 */
function NoConnection({ link: { symbol, setSymbol }, isSure, checked }: NoConnectionProps) {
  const t = useT();
  const known = useAccountsKnown();
  const isPending = known === "coming";
  const { lists, active, connections } = useKnownAccounts();
  const nameOf = useAccountName();
  const closed = useClosedMetaTraders();
  const open = connections.filter(({ id }) =>
    checked.some(({ connectionId, handelbar }) => connectionId === id && handelbar === "unbekannt"),
  );
  const sym = findBrokerSymbolMatch(symbol, lists, active?.id)?.brokerSymbol;
  if (!isPending && sym && sym !== symbol) {
    const change = <Button onClick={() => setSymbol(sym)}>{sym}</Button>;
    // The button changes the panel to a symbol of another account. But a disconnected account may have the panel's own
    // symbol, and the user may want to trade there. So name the disconnected accounts.
    const away = open.filter(({ state }) => state !== "connected").map(nameOf);
    const hint = away.length > 0 && `${t("status.offline")} · ${away.join(", ")}`;
    return <EmptyState title={t("chart.accountSymbolHintTitle", { sym })} hint={hint} action={change} />;
  }
  const isOffered = checked.some(({ handelbar }) => handelbar === "ja");
  // Don't search forever while the only accounts that might offer the symbol are disconnected.
  if (!isPending && !isOffered && open.length > 0 && open.every(({ state }) => state !== "connected")) {
    const others = open.filter((account) => !isClosedMetaTrader(account)).map(nameOf);
    const hint = [others.join(", "), closed].map((text) => text && <p key={text}>{text}</p>);
    return <EmptyState title={t("status.offline")} hint={hint} />;
  }
  if (isPending || !isSure) return <LoadingState title={t("trade.checkingConnections")} />;
  return <EmptyState title={t(noAccountText(known, "trade.noConnectionForSymbol"), { symbol })} />;
}
