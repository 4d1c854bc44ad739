import { TriangleAlert } from "lucide-react";
import { useT } from "../../texts";
import { formatAge } from "../../ui";
import styles from "./Banner.module.css";

/** Shows how old the calendar data is, while the calendar can't be loaded. The short form shows only the age. */
export function CalendarAge({ age, isShort = false }: { age: number | null; isShort?: boolean }) {
  const t = useT();
  if (age === null) return null;
  const text = t("news.calendarAge", { age: formatAge(age) });
  const hint = t("news.blindHintOffline");
  return (
    <span role="note" aria-label={text} className={styles.old} data-tooltip={isShort ? `${text}. ${hint}` : hint}>
      <TriangleAlert />
      {isShort ? formatAge(age) : text}
    </span>
  );
}
