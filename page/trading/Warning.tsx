import { Marked } from "../ui";
import styles from "./Ticket.module.css";

/** A warning about the order that the user has entered. */
export const Warning = ({ text }: { text: string }) => (
  <p className={styles.warning} role="alert">
    <Marked text={`⚠ ${text}`} />
  </p>
);
