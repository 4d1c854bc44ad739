import { ArrowLeftRight, Cloud } from "lucide-react";
import type { ReactNode } from "react";
import { LinkGroupDot } from "../controls/LinkGroupDot";
import { NoAccount } from "../controls/NoAccount";
import { useAccountName } from "../state/accounts/account-name";
import { BrokerStore } from "../state/accounts/broker-store";
import { isMainTradePanel, useGroupTradeTarget } from "../state/trade-route/trade-target";
import type { Connection } from "../state/types";
import { LINK_GROUP_LABELS, SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { useT } from "../texts";
import { Badge, CutName, classes, Dot, IconButton } from "../ui";
import styles from "./TicketHeader.module.css";

interface TicketHeaderProps {
  panelId: string;
  connection: Connection | null;
  /** True if this account was once the only one for the symbol. The panel keeps it although there are others now. */
  isHeld?: boolean | undefined;
  /** Lets the user choose the account again. Undefined if there is nothing to choose. */
  onAskAgain?: (() => void) | undefined;
  /** Shown after the account's details, and never cut off. */
  children?: ReactNode;
}

/** Shows which account gets the ticket's orders. The panel's title isn't repeated here, because its tab shows it. */
export function TicketHeader({ panelId, connection, isHeld, onAskAgain, children }: TicketHeaderProps) {
  const t = useT();
  return (
    <header className={styles.header}>
      {connection ? (
        <Account panelId={panelId} connection={connection} isHeld={isHeld}>
          {children}
        </Account>
      ) : (
        <span className={styles.missing}>
          <NoAccount inline text="trade.connectionMissing" />
        </span>
      )}
      <span className={styles.actions}>
        {onAskAgain && (
          <IconButton
            size="small"
            icon={<ArrowLeftRight />}
            label={t("trade.wahlWechseln", "Konto wechseln")}
            onClick={onAskAgain}
          />
        )}
        <LinkGroupDot panelId={panelId} />
      </span>
    </header>
  );
}

function Account({
  panelId,
  connection,
  isHeld,
  children,
}: Pick<TicketHeaderProps, "panelId" | "isHeld" | "children"> & { connection: Connection }) {
  const t = useT();
  const nameOf = useAccountName();
  const group = SymbolGroupStore((state) => state.panelGroups[panelId] ?? "none");
  const isBound = !isMainTradePanel(panelId);
  const isActive = BrokerStore((state) => state.activeBroker?.id === connection.id);
  const isOfChart = useGroupTradeTarget(group)?.connectionId === connection.id;
  const bond = isBound ? [t("trade.gebundenGruppe", { farbe: LINK_GROUP_LABELS[group] })] : [];
  const details = [connection.platform.toUpperCase(), ...bond, connection.id].join(" · ");
  return (
    <>
      <Dot tone="up" />
      <div className={styles.account}>
        <h2>
          <CutName>{nameOf(connection) || t("trade.brokerFallback")}</CutName>
          {isBound && isOfChart && !isActive && (
            <Badge tone="warning" title={t("trade.gebundenHinweis")}>
              {t("chartSource.tradeRouted")}
            </Badge>
          )}
        </h2>
        <div className={styles.details}>
          {!connection.local && connection.platform !== "crypto" && (
            <span className={styles.relayed} data-tooltip={t("trade.remoteRelayNote")}>
              <Cloud />
            </span>
          )}
          {isHeld ? (
            <span className={classes(styles.cut, styles.held)} data-tooltip={t("trade.accountStaysHint")}>
              {t("trade.accountStays")}
            </span>
          ) : (
            <span className={styles.cut} data-tooltip={isBound && isOfChart ? t("trade.gebundenHinweis") : details}>
              {details}
            </span>
          )}
          {children}
        </div>
      </div>
    </>
  );
}
