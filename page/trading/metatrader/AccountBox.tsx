import { Cloud } from "lucide-react";
import type { Connection } from "../../state/types";
import { sendEvent } from "../../state/window-events";
import { useT } from "../../texts";
import { Button, Dot } from "../../ui";
import styles from "./AccountBox.module.css";
import type { OrderPricesStore } from "./order-prices";
import { formatAmount2 } from "./order-ticket";

/** On whose account the ticket trades. */
export function AccountBox({ connection, prices }: { connection: Connection | null; prices: OrderPricesStore }) {
  const t = useT();
  const balance = prices((state) => state.balance);
  if (!connection)
    return (
      <div className={styles.box}>
        <div className={styles.line}>
          <Dot tone="warning" />
          <span className={styles.name}>{t("trade.connectionMissing")}</span>
          <Button size="small" onClick={() => sendEvent("brantel:open-connect")}>
            {t("chart.noBrokerButton")}
          </Button>
        </div>
      </div>
    );
  return (
    <div className={styles.box}>
      <div className={styles.line}>
        <Dot tone="up" />
        <span className={styles.name} data-tooltip={connection.id}>
          <b>{connection.broker || t("trade.brokerFallback")}</b> · {connection.id}
        </span>
        {balance !== null && (
          <span className={styles.balance}>
            {t("trade.balanceLabel")} <b>{formatAmount2(balance)}</b>
          </span>
        )}
      </div>
      {!connection.local && (
        <div className={styles.relay}>
          <Cloud /> {t("trade.remoteRelayNote")}
        </div>
      )}
    </div>
  );
}
