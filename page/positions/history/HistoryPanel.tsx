import { RefreshCw } from "lucide-react";
import { useMemo, useState } from "react";
import { Missing } from "../../controls/Missing";
import { NoAccount } from "../../controls/NoAccount";
import { useAccountName } from "../../state/accounts/account-name";
import { useAccountNews } from "../../state/accounts/account-news";
import { useConnections } from "../../state/accounts/broker-store";
import { isLocalMtConnection } from "../../state/accounts/connection-rules";
import { sumOf } from "../../state/partial-list";
import { useT } from "../../texts";
import {
  EmptyState,
  ErrorState,
  FittingTable,
  gainClass,
  IconButton,
  LoadingState,
  Notice,
  Panel,
  PanelBody,
  PanelHeader,
  Select,
} from "../../ui";
import { formatProfit } from "../../ui/format";
import { dealColumns, HIDDEN_FIRST } from "./deal-columns";
import { netOf } from "./deals";
import styles from "./HistoryPanel.module.css";
import { DEALS_DAYS, useDeals } from "./use-deals";

/** Lists the deals of one account, with the profit of each deal after all costs. */
export function HistoryPanel() {
  const t = useT();
  const nameOf = useAccountName();
  const connections = useConnections();
  const [chosenId, choose] = useState<string | null>(null);
  const first = connections.find(isLocalMtConnection) ?? connections[0];
  // Store the first account as the choice, so that the panel keeps this account when the list's order changes. But don't
  // store an account without a history, because the user may connect a MetaTrader account later.
  if (chosenId === null && first && isLocalMtConnection(first)) choose(first.id);
  const account = connections.find(({ id }) => id === chosenId) ?? first;
  const { error, loading, refresh, ...told } = useDeals(account?.id ?? null);
  const { rows: deals, missing } = told;
  const currency = useAccountNews(({ summaries }) => summaries.get(account?.id ?? "")?.currency);
  const columns = useMemo(() => dealColumns(t, account?.id ?? null, deals), [t, account?.id, deals]);
  const total = sumOf(told, netOf, ({ symbol }) => symbol).sum ?? 0;

  if (!account) return <NoAccount text="history.noBroker" />;
  return (
    <Panel>
      <PanelHeader
        title={
          connections.length > 1 ? (
            <Select
              hideLabel
              label={t("account.selectAccount")}
              value={account.id}
              onChange={choose}
              options={connections.map((connection) => ({ value: connection.id, label: nameOf(connection) }))}
            />
          ) : (
            nameOf(account)
          )
        }
        detail={
          deals.length > 0 && (
            <>
              {t("tagebuch.tage", { n: DEALS_DAYS })} <b className={gainClass(total >= 0)}>{formatProfit(total)}</b>{" "}
              {currency}
              <Missing names={missing} />
            </>
          )
        }
        actions={<IconButton label={t("history.refresh")} icon={<RefreshCw />} busy={loading} onClick={refresh} />}
      />
      <PanelBody className={styles.body}>
        <div className={styles.place}>
          {error !== null ? (
            <ErrorState title={t("history.error")} detail={!isLocalMtConnection(account) && t("history.elsewhere")} />
          ) : deals.length > 0 ? (
            <FittingTable
              label={t("history.title")}
              columns={columns}
              hiddenFirst={HIDDEN_FIRST}
              rows={deals}
              rowKey={({ ticket, time, entry }) => `${ticket} ${time} ${entry}`}
            />
          ) : loading ? (
            <LoadingState title={t("history.loading")} />
          ) : (
            <EmptyState title={t("history.empty")} />
          )}
        </div>
        {missing.length > 0 && <Notice className={styles.truncated}>{t("history.truncated")}</Notice>}
      </PanelBody>
    </Panel>
  );
}
