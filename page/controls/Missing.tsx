import { useT } from "../texts";
import { Cut } from "../ui";
import styles from "./Missing.module.css";

/** Shows what the sum beside it lacks, for example "without Bitget". */
export function Missing({ names }: { names: readonly string[] }) {
  const t = useT();
  return (
    names.length > 0 && (
      <>
        {" "}
        <Cut className={styles.missing}>{t("common.without", { names: names.join(", ") })}</Cut>
      </>
    )
  );
}
