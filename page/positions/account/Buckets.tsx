import { useT } from "../../texts";
import { classes, formatMoney } from "../../ui";
import styles from "./AccountPanel.module.css";
import { bucketName, type CryptoAccountSummary } from "./crypto-account";

interface Props extends Pick<CryptoAccountSummary, "buckets"> {
  isOld: boolean;
}

/** Lists the parts of an exchange account, such as spot and futures, with the value of each part. */
export function Buckets({ buckets: { rows, missing }, isOld }: Props) {
  const t = useT();
  return (
    <section className={styles.buckets}>
      <h3>{t("account.buckets")}</h3>
      <dl className={classes(styles.figures, isOld && styles.old)}>
        {rows.map(({ type, usdtValue }) => (
          <div key={type}>
            <dt>{bucketName(type)}</dt>
            <dd className={usdtValue ? undefined : styles.nothing}>
              {usdtValue === null ? t("account.bucketUnknown") : formatMoney(usdtValue)}
            </dd>
          </div>
        ))}
      </dl>
      {missing.length > 0 && <p className={styles.warning}>{t("account.bucketsIncomplete")}</p>}
    </section>
  );
}
