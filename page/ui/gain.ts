import styles from "./gain.module.css";

/** Returns the class for the colour of profits and long positions, or of losses and short positions. */
export const gainClass = (isGain: boolean): string | undefined => (isGain ? styles.gain : styles.loss);
