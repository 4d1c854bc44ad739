import { Marked } from "../ui";
import styles from "./Ticket.module.css";

/** What stands against the order as it is typed. */
export const Warning = ({ text }: { text: string }) => (
  <p className={styles.warning} role="alert">
    <Marked text={`⚠ ${text}`} />
  </p>
);
