import type { SymbolSource } from "./symbols";

/** MetaTrader's return codes that can occur here, with the broker's messages. */
const MESSAGES = {
  10013: "Invalid request",
  10014: "Invalid volume",
  10015: "Invalid price",
  10016: "Invalid stops",
  10018: "Market closed",
  10019: "No money",
  10021: "No prices",
  10027: "AutoTrading disabled by client",
};

/** The codes that MetaTrader 4 has instead. */
export const MT4_CODES: Readonly<Record<keyof typeof MESSAGES, number>> = {
  10013: 4108,
  10014: 131,
  10015: 129,
  10016: 130,
  10018: 132,
  10019: 134,
  10021: 136,
  10027: 4109,
};

/** Thrown if the broker rejects an order. */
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

/**
 * Throws if the price isn't a multiple of the price step. `retcode` is 10015 for an order's price and 10016 for a stop.
 */
export function checkPriceStep({ priceStep }: SymbolSource, price: number, retcode: 10015 | 10016): void {
  const steps = price / priceStep;
  if (Math.abs(steps - Math.round(steps)) > 1e-3) throw new Refusal(retcode);
}
