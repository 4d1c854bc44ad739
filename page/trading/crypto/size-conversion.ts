import { isPositive } from "../../state/numbers";
import { floorToDecimals, floorToStep } from "./decimal-text";
import type { SizeUnit } from "./size-units";

export interface SizeConversionOptions {
  /** The price of one coin, in USD. */
  price?: number | null | undefined;
  /** The number of coins in one lot or contract. */
  contractSize?: number | null | undefined;
  /** The result is rounded down to a multiple of this step, or to `precision` decimals if there is no step. */
  step?: number | null | undefined;
  precision?: number | null | undefined;
  minSize?: number | null | undefined;
}

export type SizeConversion =
  | { ok: true; native: number; raw: number; belowMin: boolean }
  /** `reason` is a German text for developers. Panels show their own error texts. */
  | { ok: false; native: 0; raw: number; reason: string; belowMin?: true };

/** The unit of an order's size. "quote" is the amount of USDT to spend, for a spot purchase at the market price. */
export type SizeTarget = Exclude<SizeUnit, "usd"> | "quote";

interface Factors {
  price: number;
  contract: number;
}

/** How to convert one unit into another. `missing` is the error text if one of the values in `needs` isn't known. */
interface Way {
  size: (amount: number, factors: Factors) => number;
  needs?: readonly (keyof Factors)[];
  missing?: string;
}

const same: Way = { size: (amount) => amount };

const WAYS: Readonly<Record<SizeTarget, Partial<Record<SizeUnit, Way>> & { other: string }>> = {
  lots: {
    lots: same,
    usd: {
      size: (amount, { price, contract }) => amount / (price * contract),
      needs: ["price", "contract"],
      missing: "Kurs/Kontraktgröße fehlt für USD→Lots",
    },
    coin: {
      size: (amount, { contract }) => amount / contract,
      needs: ["contract"],
      missing: "Kontraktgröße fehlt für Coin→Lots",
    },
    other: "Kontrakte sind bei MT/CFD nicht anwendbar",
  },
  coin: {
    coin: same,
    usd: { size: (amount, { price }) => amount / price, needs: ["price"], missing: "Kurs fehlt für USD→Coin" },
    contracts: {
      size: (amount, { contract }) => amount * contract,
      needs: ["contract"],
      missing: "Kontraktwert fehlt für Kontrakte→Coin",
    },
    other: "Lots sind bei Krypto nicht anwendbar",
  },
  contracts: {
    contracts: same,
    coin: {
      size: (amount, { contract }) => amount / contract,
      needs: ["contract"],
      missing: "Kontraktwert fehlt für Coin→Kontrakte",
    },
    usd: {
      size: (amount, { price, contract }) => amount / (price * contract),
      needs: ["price", "contract"],
      missing: "Kurs/Kontraktwert fehlt für USD→Kontrakte",
    },
    other: "Lots sind bei Kontrakten nicht anwendbar",
  },
  quote: {
    usd: same,
    coin: { size: (amount, { price }) => amount * price, needs: ["price"], missing: "Kurs fehlt für Coin→USD" },
    contracts: {
      size: (amount, { price, contract }) => amount * contract * price,
      needs: ["price", "contract"],
      missing: "Kurs/Kontraktwert fehlt für Kontrakte→USD",
    },
    other: "Lots sind hier nicht anwendbar",
  },
};

/** Converts an amount into the unit of the order. Rounds down, so that no order is larger than the user typed. */
export function convertOrderSize(
  amount: number,
  from: SizeUnit,
  to: SizeTarget,
  options: SizeConversionOptions = {},
): SizeConversion {
  if (!isPositive(amount)) return sizeConversionFailure("Ordergröße muss > 0 sein");
  const ways = Object.hasOwn(WAYS, to) ? WAYS[to] : undefined;
  if (!ways) return sizeConversionFailure("Unbekannte Zielgröße");
  const way = ways[from];
  if (!way) return sizeConversionFailure(ways.other);
  const factors: Factors = { price: options.price ?? 0, contract: options.contractSize ?? 0 };
  if (way.needs?.some((name) => !isPositive(factors[name]))) return sizeConversionFailure(way.missing ?? "");

  const raw = way.size(amount, factors);
  if (!isPositive(raw)) return sizeConversionFailure("Umrechnung ergab keine gültige Größe");
  const native = roundConvertedSize(raw, to, options);
  if (!(native > 0)) return { ...sizeConversionFailure("Gerundete Größe ist 0 (zu klein)"), raw, belowMin: true };
  const { minSize } = options;
  return { ok: true, native, raw, belowMin: isPositive(minSize ?? 0) && native < (minSize as number) };
}

export const sizeConversionFailure = (reason: string) => ({ ok: false, native: 0, raw: 0, reason }) as const;

function roundConvertedSize(raw: number, to: SizeTarget, { step, precision }: SizeConversionOptions): number {
  const multiple = isPositive(step ?? 0) ? (step as number) : to === "contracts" ? 1 : null;
  if (multiple !== null) return floorToStep(raw, multiple);
  return typeof precision === "number" && precision >= 0 ? floorToDecimals(raw, precision) : raw;
}
