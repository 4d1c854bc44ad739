import { useEffect, useMemo, useState } from "react";
import { useAccountName } from "../../state/accounts/account-name";
import { type BridgeDataSnapshot, subscribeBridgeData } from "../../state/accounts/bridge-data";
import { useNow } from "../../state/use-now";
import { wallNow } from "../../state/when";
import { sendEvent } from "../../state/window-events";
import { type Lookup, useT } from "../../texts";
import { Button, type Column, FittingTable, formatLots } from "../../ui";
import { type BridgeDataFreshness, bridgeDataFreshness } from "./data-freshness";
import {
  type MtPendingOrder,
  type PendingConnection,
  type PendingConnections,
  validateMtPendingConnections,
} from "./mt-pending-orders";
import styles from "./PendingOrders.module.css";
import { formatOrderPrice, orderTime, secondsOf } from "./pending-formats";
import { useOffline } from "./use-offline";

const NO_CONNECTIONS: PendingConnections = { ok: true, verbindungen: [] };

export function MtOrders() {
  const t = useT();
  const [snapshot, setSnapshot] = useState<BridgeDataSnapshot | null>(null);
  useEffect(() => subscribeBridgeData(setSnapshot), []);
  const offline = useOffline();
  useNow();
  const freshness = bridgeDataFreshness(snapshot, wallNow(), offline);
  const isFresh = freshness.status === "frisch";
  const found = isFresh ? validateMtPendingConnections(snapshot?.data) : NO_CONNECTIONS;
  return (
    <section className={styles.source} aria-label={t("pending.mtTitle")}>
      <header className={styles.heading}>
        <h3>{t("pending.mtTitle")}</h3>
        <span data-cut>{t("pending.mtNoActions")}</span>
      </header>
      <p className={isFresh ? styles.note : styles.unknown}>{freshnessText(t, freshness)}</p>
      {!found.ok && <p className={styles.unknown}>{t(`pending.${FAULTS[found.grund]}`)}</p>}
      {isFresh && found.ok && found.verbindungen.length === 0 && (
        <p className={styles.note}>
          {t("pending.mtNoConnections")}{" "}
          <Button size="small" onClick={() => sendEvent("brantel:open-connect")}>
            {t("chart.noBrokerButton")}
          </Button>
        </p>
      )}
      {found.ok && found.verbindungen.map((one) => <Account key={one.connectionId} connection={one} />)}
    </section>
  );
}

const FAULTS = { fehlt: "mtConnectionsUnknown", form: "mtFormInvalid", id: "mtIdInvalid" } as const;

function freshnessText(t: Lookup, freshness: BridgeDataFreshness): string {
  const sec = "alterMs" in freshness ? secondsOf(freshness.alterMs) : 0;
  const key = {
    keine_daten: "mtNoData",
    offline: "mtOffline",
    fehler: "mtError",
    veraltet: "mtStale",
    ungueltige_zeit: "mtBadTime",
    frisch: "mtAge",
  }[freshness.status];
  return t(`pending.${key}`, { sec });
}

function Account({ connection }: { connection: PendingConnection }) {
  const t = useT();
  const { connectionId, label, befund } = connection;
  const name = useAccountName()({ id: connectionId, label });
  const columns = useMemo(() => columnsOf(t), [t]);
  const orders = connection.connected && befund.art === "gemeldet" ? befund.orders : [];
  return (
    <section className={styles.account} aria-label={name}>
      <h4>{name}</h4>
      {orders.length > 0 ? (
        <FittingTable
          isInFlow
          label={name}
          columns={columns}
          hiddenFirst={HIDDEN_FIRST}
          rows={orders}
          rowKey={({ ticket }) => ticket}
        />
      ) : (
        <p className={styles.note}>{accountText(t, connection)}</p>
      )}
    </section>
  );
}

function accountText(t: Lookup, { connected, status, befund }: PendingConnection): string {
  if (befund.art === "ungueltig" && befund.grund === "duplikat_kontext") return t("pending.mtDuplicate");
  if (!connected) return t("pending.mtNotConnected", { status: status ?? t("pending.mtStatusUnknown") });
  if (befund.art === "fehlt") return t("pending.mtMissing");
  return t(befund.art === "ungueltig" ? "pending.mtInvalid" : "pending.mtReportedEmpty");
}

/** The columns that a narrow panel leaves out, in this order. */
const HIDDEN_FIRST = ["ticket", "time", "tp", "sl"];

function columnsOf(t: Lookup): Column<MtPendingOrder>[] {
  const column = (id: string, width: number, cell: (order: MtPendingOrder) => string): Column<MtPendingOrder> => ({
    id,
    header: t(`pending.${id}`),
    width,
    cell,
  });
  const price = (id: "price" | "sl" | "tp"): Column<MtPendingOrder> => ({
    ...column(id, 76, (order) => formatOrderPrice(order.symbol, order.connectionId, order[id])),
    align: "right",
  });
  return [
    column("ticket", 78, ({ ticket }) => ticket),
    column("symbol", 72, ({ symbol }) => symbol),
    column("type", 88, ({ typ }) =>
      "bekannt" in typ ? t(`pending.mtType.${typ.bekannt}`) : t("pending.unknownType", { code: typ.unbekannt }),
    ),
    { ...column("volume", 62, ({ volume }) => formatLots(volume)), align: "right" },
    price("price"),
    price("sl"),
    price("tp"),
    column("time", 112, ({ time }) => orderTime(time)),
  ];
}
