/** The name without what a broker appends: EURUSD.pro gives EURUSD. */
export function symbolRoot(name: string): string {
  return /^[A-Z0-9]*/.exec(name.toUpperCase())?.[0] ?? "";
}
