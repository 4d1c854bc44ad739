import styles from "./gain.module.css";

/** The class for words about what is won or bought, else for their opposite. */
export const gainColour = (isGain: boolean): string | undefined => (isGain ? styles.gain : styles.loss);
