import { ChevronDown } from "lucide-react";
import { BrokerSymbolListsStore } from "../../feeds/chart-data/broker-symbol-lists-store";
import { brokerSymbolStatus } from "../../feeds/chart-data/broker-symbols";
import { useAccountName } from "../../state/accounts/account-name";
import { BrokerStore, useActiveBroker, useConnections } from "../../state/accounts/broker-store";
import { bindingForConnection } from "../../state/accounts/connection-rules";
import type { Connection } from "../../state/types";
import { useLinkedSymbol } from "../../state/workspace/panel-links";
import { type Lookup, useT } from "../../texts";
import { Cut, CutName, classes, Dot, Menu } from "../../ui";
import styles from "./StatusBar.module.css";
import { availabilityKey } from "./status-bar-rules";

/** Shows the active account, whose balance the status bar also shows, and lets the user choose another account. */
export function BrokerSwitcher() {
  const t = useT();
  const nameOf = useAccountName();
  const connections = useConnections();
  const active = useActiveBroker();
  const { symbol, setSymbol } = useLinkedSymbol("trade", "XAUUSD");
  const choose = (connection: Connection) => {
    const { symbolsByConnection, setActiveBroker } = BrokerStore.getState();
    const { lists } = BrokerSymbolListsStore.getState();
    // The account's own name for the order ticket's symbol, such as XAUUSD.m.
    const { brokerSymbol } = brokerSymbolStatus(connection, symbol, lists, symbolsByConnection);
    // Choose this account for the ticket's symbol, too. Otherwise, the ticket would keep the account that the user chose
    // for this symbol before, for example by a click in the watchlist, and the next order would go to that account.
    if (brokerSymbol !== null) setSymbol(brokerSymbol, bindingForConnection(connection));
    setActiveBroker(connection);
  };
  if (connections.length === 0) return null;

  const name = active ? `${nameOf(active)} ${active.platform.toUpperCase()}` : t("status.noBroker");
  const state = active ? suffix(t, active) : "";
  const content = (
    <>
      <Dot tone={active && !availabilityKey(active) ? "success" : "neutral"} />
      <CutName>{name}</CutName>
      {state && <Cut>{state}</Cut>}
    </>
  );
  if (connections.length === 1)
    return (
      <span className={styles.broker} data-tooltip={name + state}>
        {content}
      </span>
    );
  return (
    <Menu
      side="top"
      align="end"
      trigger={
        <button type="button" className={classes(styles.broker, styles.press)} data-tooltip={t("status.switchBroker")}>
          {content}
          <ChevronDown />
        </button>
      }
      items={connections.map((connection) => ({
        label: (
          <span className={!availabilityKey(connection) ? undefined : styles.away}>
            {nameOf(connection)} · {connection.platform.toUpperCase()}
            {suffix(t, connection)}
          </span>
        ),
        checked: connection.id === active?.id,
        onSelect: () => choose(connection),
      }))}
    />
  );
}

function suffix(t: Lookup, connection: Connection): string {
  const key = availabilityKey(connection);
  return key ? ` · ${t(key)}` : "";
}
