import type { SymbolSource } from "./symbols";

/** The return codes of MetaTrader that the terminal has texts for, as far as they happen here. */
const MESSAGES = {
  10013: "Ungültige Anfrage",
  10014: "Ungültiges Volumen",
  10015: "Ungültiger Preis",
  10016: "Ungültige SL/TP-Werte",
  10018: "Markt geschlossen",
  10019: "Nicht genug Margin",
  10021: "Keine Kurse für dieses Symbol",
};

/** An order that the broker turns down. */
export class Refusal extends Error {
  constructor(readonly retcode: keyof typeof MESSAGES) {
    super(MESSAGES[retcode]);
  }
}

export function checkVolume({ symbol }: SymbolSource, volume: number | undefined): asserts volume is number {
  const { volume_min, volume_step, volume_max } = symbol;
  const steps = (volume ?? Number.NaN) / volume_step;
  const isWhole = Math.abs(steps - Math.round(steps)) < 1e-6;
  if (!volume || !isWhole || volume < volume_min || volume > volume_max) throw new Refusal(10014);
}

/** Brokers take only whole steps of a price, and tell a wrong stop from a wrong price. */
export function checkPriceStep({ symbol }: SymbolSource, price: number, retcode: 10015 | 10016): void {
  const steps = price / (symbol.trade_tick_size ?? symbol.point);
  if (Math.abs(steps - Math.round(steps)) > 1e-3) throw new Refusal(retcode);
}
