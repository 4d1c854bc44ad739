import type { ConnectionAccountSummary } from "../../state/accounts/account-figures";
import { useAccountNews } from "../../state/accounts/account-news";
import { useToday } from "../../state/use-now";
import { clockStampOf } from "../../state/when";
import { useT } from "../../texts";
import { formatTimeOfDay } from "../../texts/times";
import styles from "./AccountPanel.module.css";
import type { CryptoAccount } from "./follow-crypto-account";

/** A MetaTrader account, or an exchange's with what that one has beside. */
export type AccountRow = ConnectionAccountSummary & { isCurrent: boolean } & Partial<
    Pick<CryptoAccount, "buckets" | "toldAt">
  >;

/** From when figures are that nobody confirms any more. */
export function OldFigures({ row, name }: { row: AccountRow; name: string | null }) {
  const t = useT();
  const confirmedAt = useAccountNews(({ figuresToldAt }) => figuresToldAt.get(row.connectionId)) ?? row.toldAt;
  const time = formatTimeOfDay(confirmedAt === undefined ? null : clockStampOf(confirmedAt), useToday());
  return (
    <p className={styles.warning}>
      {name && `${name}: `}
      {t("pending.standAt", { time })}
    </p>
  );
}
