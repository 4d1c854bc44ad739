import { type Lookup, useT } from "../../texts";
import { Cut, CutName, formatAge } from "../../ui";
import styles from "./AccountHeading.module.css";
import type { AccountLine } from "./account-lines";

/** Shows the account's name and currency above its positions, and how old the positions are if they are outdated. */
export function AccountHeading({ line: { name, currency, age, isEmpty } }: { line: AccountLine }) {
  const t = useT();
  const isOld = age !== null;
  return (
    <span className={styles.heading}>
      <CutName>{name}</CutName>
      {currency && <span>{currency}</span>}
      {isOld && (
        <Cut className={styles.old}>
          {isEmpty && `${t("positions.unknown")} · `}
          {lastSeen(t, age)}
        </Cut>
      )}
    </span>
  );
}

export const lastSeen = (t: Lookup, age: number | undefined): string =>
  age === undefined ? t("positions.neverSeen") : t("positions.lastSeen", { age: formatAge(age) });
