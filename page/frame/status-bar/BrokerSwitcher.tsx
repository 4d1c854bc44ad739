import { ChevronDown } from "lucide-react";
import { useAccountName } from "../../state/accounts/account-name";
import { BrokerStore, useActiveBroker, useConnections } from "../../state/accounts/broker-store";
import type { Connection } from "../../state/types";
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
        onSelect: () => BrokerStore.getState().setActiveBroker(connection),
      }))}
    />
  );
}

function suffix(t: Lookup, connection: Connection): string {
  const key = availabilityKey(connection);
  return key ? ` · ${t(key)}` : "";
}
