import type { CryptoPosition } from "../../../state/server/crypto-types";
import { formatPercent } from "../../../ui/format";
import { formatCryptoPrice } from "../figures";

interface Level {
  id: string;
  price: number;
  label: string;
}

/** A price at which the exchange liquidates positions. */
export interface LiquidationLine extends Level {
  seite: "long" | "short" | "beide";
  /** True if the long and the short position are liquidated at the same price. */
  gemeinsam: boolean;
}

/**
 * Returns a line for each liquidation price. Prices that look the same with `digits` decimals share a line. `distance`
 * must return the distance of a price from the last price, in percent.
 */
export function buildLiquidationLines(
  positions: readonly Pick<CryptoPosition, "holdSide" | "liquidationPrice">[],
  lastPrice: number,
  digits: number,
  distance: (price: number, last: number) => number | null,
): LiquidationLine[] {
  const levels = new Map<string, { price: number; sides: Set<"long" | "short"> }>();
  for (const { holdSide, liquidationPrice: price = 0 } of positions) {
    if (!(price > 0)) continue;
    const text = formatCryptoPrice(price, digits);
    const level = levels.get(text) ?? { price, sides: new Set() };
    levels.set(text, level);
    level.sides.add(holdSide);
  }
  return [...levels].map(([text, { price, sides }]) => {
    const away = lastPrice > 0 ? distance(price, lastPrice) : null;
    const [side = "long", other] = sides;
    return {
      id: `liq-${text}`,
      price,
      label: `LIQ ${text}${away === null ? "" : ` · ${formatPercent(away)}`}`,
      seite: other ? "beide" : side,
      gemeinsam: other !== undefined,
    };
  });
}

/** Adds a break-even price to the label of its entry if the two lines are too close together to be read. */
export function mergeBreakEvenIntoEntries<E extends Level, B extends Level>(
  entryLines: readonly E[] | null | undefined,
  beLines: readonly B[] | null | undefined,
  tag = "BE",
): { einstieg: readonly E[] | null | undefined; be: readonly B[] | null | undefined } {
  if (!entryLines?.length || !beLines?.length) return { einstieg: entryLines, be: beLines };
  const merged = new Set<B>();
  const einstieg = entryLines.map((entry) => {
    const line = beLines.find(({ id, price }) => id === entry.id && pricesNearlyEqual(price, entry.price));
    if (!line) return entry;
    merged.add(line);
    const text =
      line.label
        .replace(/^\s*BE\s*/i, "")
        .split("·")[0]
        ?.trim() || String(line.price);
    const [first = "", ...others] = entry.label.split("·");
    const label = others.length > 0 ? [first, ` ${tag} ${text} `, ...others].join("·") : `${first} · ${tag} ${text}`;
    return { ...entry, label };
  });
  const left = beLines.filter((line) => !merged.has(line));
  return { einstieg, be: left.length > 0 ? left : undefined };
}

export function pricesNearlyEqual(a: number, b: number, tolerance = 0.002): boolean {
  if (!Number.isFinite(a) || !Number.isFinite(b) || (a === 0 && b === 0)) return false;
  return Math.abs(a - b) / Math.max(Math.abs(a), Math.abs(b)) < tolerance;
}
