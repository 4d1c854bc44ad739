import { useT } from "../../texts";
import { classes, formatGrouped } from "../../ui";
import styles from "./AccountPanel.module.css";
import type { AccountBucket } from "./crypto-account";

interface Props {
  buckets: readonly AccountBucket[];
  isComplete: boolean;
  isOld: boolean;
}

/** What an exchange account is made of. */
export function Buckets({ buckets, isComplete, isOld }: Props) {
  const t = useT();
  return (
    <section className={styles.buckets}>
      <h3>{t("account.buckets")}</h3>
      <dl className={classes(styles.figures, isOld && styles.old)}>
        {buckets.map(({ type, usdtValue }) => (
          <div key={type}>
            <dt>{t(`account.bucket_${type}`, type)}</dt>
            <dd className={usdtValue ? undefined : styles.nothing}>
              {usdtValue === null ? t("account.bucketUnknown") : formatGrouped(usdtValue, 2)}
            </dd>
          </div>
        ))}
      </dl>
      {!isComplete && <p className={styles.warning}>{t("account.bucketsIncomplete")}</p>}
    </section>
  );
}
