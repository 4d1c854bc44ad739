import { useAccountName } from "../../state/accounts/account-name";
import { useConnectionAccountSummaries, useOpenSwap } from "../../state/accounts/account-summaries";
import { sendEvent } from "../../state/window-events";
import { useT } from "../../texts";
import {
  Button,
  classes,
  Dot,
  EmptyState,
  formatGrouped,
  formatProfit,
  LoadingState,
  Panel,
  PanelBody,
  Select,
} from "../../ui";
import { useFirstMoments } from "../history/use-first-moments";
import styles from "./AccountPanel.module.css";
import { addRounded, hasMixedCurrencies, TOTAL_ROW_ID, totalAccountSummary } from "./account-total";
import { Buckets } from "./Buckets";
import { type AccountRow, OldFigures } from "./OldFigures";
import { useCryptoAccountSummaries } from "./use-crypto-accounts";
import { useRealisedToday } from "./use-realised-today";
import { useShownAccount } from "./use-shown-account";

/** The money of one account, or of all together where they count in the same currency. */
export function AccountPanel() {
  const t = useT();
  const isYoung = useFirstMoments();
  const nameOf = useAccountName();
  const accounts: readonly AccountRow[] = [...useConnectionAccountSummaries(), ...useCryptoAccountSummaries()];
  const isMixed = hasMixedCurrencies(accounts);
  const { account: chosen, hasVanished, choose } = useShownAccount(accounts, isMixed);
  const [only, ...others] = accounts;
  // The total of a single account lacks what else is known of it.
  const account = chosen ?? (others.length === 0 ? only : undefined);
  const shown = account ?? totalAccountSummary(accounts, t("account.total"));
  const summed = account ? [account] : accounts;
  const swap = useOpenSwap(summed.map(({ connectionId }) => connectionId));
  const swapText = swap === 0 ? undefined : t("account.withSwap", { swap: formatProfit(swap) });
  const realised = useRealisedToday(
    summed.map(({ connectionId }) => connectionId).filter((id) => !id.startsWith("crypto-")),
  );

  if (accounts.length === 0 && !account) {
    if (isYoung) return <LoadingState title={t("account.loading")} />;
    return (
      <EmptyState
        title={t("account.noBroker")}
        action={<Button onClick={() => sendEvent("brantel:open-connect")}>{t("chart.noBrokerButton")}</Button>}
      />
    );
  }
  const entries = hasVanished && account ? [...accounts, account] : accounts;
  const old = summed.filter(({ isCurrent }) => !isCurrent || hasVanished);
  const labelOf = (row: AccountRow) => {
    const name = nameOf({ id: row.connectionId, broker: row.label });
    return row.currency ? `${name} · ${row.currency}` : name;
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
              value={shown.connectionId}
              onChange={choose}
              options={[
                { value: TOTAL_ROW_ID, ...total },
                ...entries.map((row) => ({ value: row.connectionId, label: labelOf(row) })),
              ]}
            />
            <div className={styles.note}>
              {shown.currency ?? "—"}
              {isMixed && ` · ${t("account.mixedCurrencies")}`}
            </div>
          </>
        ) : (
          <div className={styles.only}>
            <Dot tone={old.length > 0 ? "neutral" : "success"} />
            <span data-cut>{entries.map(labelOf)}</span>
          </div>
        )}
        <dl className={classes(styles.figures, old.length > 0 && styles.old)}>
          {(["balance", "equity", "margin", "freeMargin"] as const).map((name) => (
            <div key={name}>
              <dt>{t(`account.${name}`)}</dt>
              <dd>{formatGrouped(shown[name], 2)}</dd>
            </div>
          ))}
          <Profit label={t("account.pl")} value={shown.profit} title={swapText} />
          <Profit label={t("account.plToday")} value={addRounded(realised, shown.profit)} />
        </dl>
        {old.map((row) => (
          <OldFigures key={row.connectionId} row={row} name={account ? null : labelOf(row)} />
        ))}
        {account?.buckets && account.buckets.length > 0 && (
          <Buckets buckets={account.buckets} isComplete={account.bucketsComplete === true} isOld={old.length > 0} />
        )}
      </PanelBody>
    </Panel>
  );
}

function Profit({ label, value, title }: { label: string; value: number | null; title?: string | undefined }) {
  const colour = value === null ? undefined : value >= 0 ? styles.gain : styles.loss;
  return (
    <div>
      <dt>{label}</dt>
      <dd className={colour} data-tooltip={title}>
        {value !== null && value >= 0 && "+"}
        {formatGrouped(value, 2)}
      </dd>
    </div>
  );
}
