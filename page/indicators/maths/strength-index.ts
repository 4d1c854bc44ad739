/** Returns the share of gains in all changes, from 0 (only losses) to 100 (only gains), or 50 if nothing changed. */
export function strengthIndex(gain: number, loss: number): number {
  if (loss === 0) return gain === 0 ? 50 : 100;
  return 100 - 100 / (1 + gain / loss);
}
