import { Missing } from "../../controls/Missing";
import { NoAccount } from "../../controls/NoAccount";
import { useAccountName } from "../../state/accounts/account-name";
import { useConnectionAccountSummaries, useOpenSwap } from "../../state/accounts/account-summaries";
import { useConnections } from "../../state/accounts/broker-store";
import { type Sum, sumOf } from "../../state/partial-list";
import { useLasting } from "../../state/use-lasting";
import { useT } from "../../texts";
import {
  classes,
  Dot,
  EmptyState,
  formatMoney,
  formatProfit,
  gainClass,
  LoadingState,
  Panel,
  PanelBody,
  Select,
} from "../../ui";
import styles from "./AccountPanel.module.css";
import { commonCurrency, hasMixedCurrencies, TOTAL_ROW_ID } from "./account-total";
import { Buckets } from "./Buckets";
import { type AccountRow, OldFigures } from "./OldFigures";
import { useCryptoAccountSummaries } from "./use-crypto-accounts";
import { useMissingMoney } from "./use-missing-money";
import { useRealisedToday } from "./use-realised-today";
import { useShownAccount } from "./use-shown-account";

/** If an account sends no data within this time, the panel stops saying that it is loading. */
const PATIENCE_MS = 4000;

/** Shows the money of one account, or the sum of all accounts if they have the same currency. */
export function AccountPanel() {
  const t = useT();
  const nameOf = useAccountName();
  const isAnyThere = useConnections().length > 0;
  const accounts: readonly AccountRow[] = [...useConnectionAccountSummaries(), ...useCryptoAccountSummaries()];
  const isMixed = hasMixedCurrencies(accounts);
  const { account: chosen, hasVanished, choose } = useShownAccount(accounts, isMixed);
  const [only, ...others] = accounts;
  // If there is only one account, show that account instead of the total. Only an account shows how its money is
  // divided, for example into savings and futures.
  const account = chosen ?? (others.length === 0 ? only : undefined);
  const summed = account ? [account] : accounts;
  const swap = useOpenSwap(summed.map(({ connectionId }) => connectionId));
  const swapText = swap ? t("account.withSwap", { swap: formatProfit(swap) }) : undefined;
  const realised = useRealisedToday(
    summed.map(({ connectionId }) => connectionId).filter((id) => !id.startsWith("crypto-")),
  );
  const entries = hasVanished && account ? [...accounts, account] : accounts;
  const missing = useMissingMoney(entries, !account);
  const isUntold = accounts.length === 0 && !account;
  const isLate = useLasting(PATIENCE_MS, isUntold);

  if (isUntold) {
    if (!isAnyThere) return <NoAccount text="account.noBroker" />;
    if (!isLate) return <LoadingState title={t("account.loading")} />;
    return <EmptyState title={t("positions.neverSeen")} hint={missing.join(", ")} />;
  }
  const old = summed.filter(({ isCurrent }) => !isCurrent || hasVanished);
  const nameOfRow = (row: AccountRow) => nameOf({ id: row.connectionId, broker: row.label });
  const labelOf = (row: AccountRow) => (row.currency ? `${nameOfRow(row)} · ${row.currency}` : nameOfRow(row));
  const sum = (pick: (row: AccountRow) => number | null) => sumOf({ rows: summed, missing: [] }, pick, nameOfRow);
  const today = ({ connectionId, profit }: AccountRow) => {
    const booked = realised.get(connectionId);
    return booked === undefined || profit === null ? null : booked + profit;
  };
  const total = isMixed
    ? { label: `${t("account.total")} — ${t("account.mixedCurrencies")}`, disabled: true }
    : { label: `${t("account.total")} (${accounts.length})` };
  return (
    <Panel>
      <PanelBody className={styles.body}>
        {entries.length > 1 ? (
          <>
            <Select
              hideLabel
              label={t("account.selectAccount")}
              value={account?.connectionId ?? TOTAL_ROW_ID}
              onChange={choose}
              options={[
                { value: TOTAL_ROW_ID, ...total },
                ...entries.map((row) => ({ value: row.connectionId, label: labelOf(row) })),
              ]}
            />
            <div className={styles.note}>
              {commonCurrency(summed) ?? "—"}
              {!account && <Missing names={missing} />}
            </div>
          </>
        ) : (
          <div className={styles.only}>
            <Dot tone={old.length > 0 ? "neutral" : "success"} />
            <span data-cut>
              {entries.map(labelOf)}
              <Missing names={missing} />
            </span>
          </div>
        )}
        <dl className={classes(styles.figures, old.length > 0 && styles.old)}>
          {(["balance", "equity", "margin", "freeMargin"] as const).map((name) => (
            <Figure key={name} label={t(`account.${name}`)} {...sum((row) => row[name])} />
          ))}
          <Figure isProfit label={t("account.pl")} {...sum(({ profit }) => profit)} title={swapText} />
          <Figure isProfit label={t("account.plToday")} {...sum(today)} />
        </dl>
        {old.map((row) => (
          <OldFigures key={row.connectionId} row={row} name={account ? null : labelOf(row)} />
        ))}
        {account?.buckets && <Buckets buckets={account.buckets} isOld={old.length > 0} />}
      </PanelBody>
    </Panel>
  );
}

interface FigureProps extends Sum {
  label: string;
  isProfit?: boolean;
  title?: string | undefined;
}

function Figure({ label, sum, missing, isProfit = false, title }: FigureProps) {
  return (
    <div>
      <dt>
        {label}
        {sum !== null && <Missing names={missing} />}
      </dt>
      <dd className={sum !== null && isProfit ? gainClass(sum >= 0) : undefined} data-tooltip={title}>
        {isProfit ? formatProfit(sum) : formatMoney(sum)}
      </dd>
    </div>
  );
}
