import { useAccountsPending } from "../feeds/chart-data/use-accounts-pending";
import { BrokerStore } from "../state/accounts/broker-store";
import type { Connection, LinkGroup } from "../state/types";
import { useLinkedSymbol } from "../state/workspace/panel-links";
import { LINK_GROUP_COLOURS, LINK_GROUP_LABELS } from "../state/workspace/symbol-groups-store";
import { useT } from "../texts";
import { Button, EmptyState } from "../ui";
import { AccountQuestion } from "./AccountQuestion";
import { MtTradePanel } from "./metatrader/MtTradePanel";
import styles from "./TradePanel.module.css";
import { isMainTradePanel, usePanelConnection } from "./use-panel-connection";

/** Finds out which account or exchange trades the panel's symbol, asks when several could be meant, and shows its ticket. */
export function TradePanel({ panelId = "trade" }: { panelId?: string }) {
  const t = useT();
  const { symbol, group } = useLinkedSymbol(panelId, "XAUUSD");
  const { choice, connection, isPicked, answer } = usePanelConnection(panelId, symbol, group);
  const activeId = BrokerStore((state) => state.activeBroker?.id ?? null);
  const hasConnections = BrokerStore((state) => state.connections.length > 0);
  const isMain = isMainTradePanel(panelId);

  if (choice.art === "frage" && !connection)
    return <AccountQuestion symbol={symbol} choice={choice} onAnswer={answer} />;
  if (!hasConnections && activeId === null) return <MtTradePanel panelId={panelId} targetConnection={null} />;
  if (choice.art === "keine") return <NoConnection symbol={symbol} />;
  // The ticket of an account that isn't the page's yet would show the figures of another one.
  if (choice.art === "unbekannt" || !connection || (isMain && activeId !== connection.id))
    return <EmptyState title={t("trade.checkingConnections")} />;

  const bar = isMain ? (
    isPicked && <ChoiceBar connection={connection} onAskAgain={() => answer(null)} />
  ) : (
    <GroupBar connection={connection} group={group} />
  );
  if (connection.platform === "crypto")
    return (
      <>
        {bar}
        <EmptyState title={nameOf(connection)} hint={t("cryptoTrade.err.notSupported")} />
      </>
    );
  return <MtTradePanel panelId={panelId} targetConnection={connection} bar={bar} />;
}

function NoConnection({ symbol }: { symbol: string }) {
  const t = useT();
  const isPending = useAccountsPending();
  return (
    <EmptyState title={isPending ? t("trade.checkingConnections") : t("trade.noConnectionForSymbol", { symbol })} />
  );
}

const nameOf = ({ broker, label }: Connection) => broker || label;

function ChoiceBar({ connection, onAskAgain }: { connection: Connection; onAskAgain: () => void }) {
  const t = useT();
  return (
    <div className={styles.bar}>
      <b>{nameOf(connection)}</b> {connection.platform.toUpperCase()}
      <Button size="small" variant="ghost" className={styles.end} onClick={onAskAgain}>
        {t("trade.wahlWechseln", "Konto wechseln")}
      </Button>
    </div>
  );
}

function GroupBar({ connection, group }: { connection: Connection; group: LinkGroup }) {
  const t = useT();
  return (
    <div className={styles.bar} data-tooltip={t("trade.gebundenHinweis")}>
      <span className={styles.group} style={{ background: LINK_GROUP_COLOURS[group] }} />
      <b>{nameOf(connection)}</b> {connection.platform.toUpperCase()} ·{" "}
      {t("trade.gebundenGruppe", { farbe: LINK_GROUP_LABELS[group] })}
    </div>
  );
}
