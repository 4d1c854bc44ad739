import type { ConnectionAccountSummary } from "../../state/accounts/account-figures";
import { useAccountNews } from "../../state/accounts/account-news";
import { useToday } from "../../state/use-now";
import { clockStampOf } from "../../state/when";
import { useT } from "../../texts";
import { formatTimeOfDay } from "../../texts/times";
import styles from "./AccountPanel.module.css";
import type { CryptoAccount } from "./follow-crypto-account";

/** A MetaTrader account or an exchange account. Only exchange accounts have `buckets` and `receivedAt`. */
export type AccountRow = ConnectionAccountSummary & { isCurrent: boolean } & Partial<
    Pick<CryptoAccount, "buckets" | "receivedAt">
  >;

/** Shows when the account's figures were last confirmed. */
export function OldFigures({ row, name }: { row: AccountRow; name: string | null }) {
  const t = useT();
  const confirmedAt = useAccountNews(({ figuresToldAt }) => figuresToldAt.get(row.connectionId)) ?? row.receivedAt;
  const time = formatTimeOfDay(confirmedAt === undefined ? null : clockStampOf(confirmedAt), useToday());
  return (
    <p className={styles.warning}>
      {name && `${name}: `}
      {t("pending.standAt", { time })}
    </p>
  );
}
