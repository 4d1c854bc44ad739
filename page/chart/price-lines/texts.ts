import { formatPrice, formatProfit } from "../../ui/format";
import type { PriceLine } from "../price-line";

/** What the text of a price line needs to show its price, and its distance from the current price in pips. */
export interface PriceLineFigures {
  digits: number;
  pipSize: number;
  /** The last close price, or 0 without bars. */
  refPrice: number;
}

const FIXED_NAMES: Partial<Record<PriceLine["kind"], string>> = {
  liq: "LIQ",
  stopout: "~SO",
  be: "BE",
  tranche: "+",
  liqpreview: "~LIQ",
};

/**
 * Returns the line's short name, such as "SL". Empty for the AI trader's lines, and for an entry whose name the price
 * axis shouldn't show.
 */
export function priceLineShortLabel({ kind, source, label, schildOrt }: PriceLine): string {
  if (source === "ki" || (kind === "entry" && (schildOrt === "links" || schildOrt === "rechts"))) return "";
  const name = FIXED_NAMES[kind] ?? label;
  if (name) return name;
  return (source === "position" ? "Pos " : "") + (kind === "entry" ? "Entry" : kind.toUpperCase());
}

export function priceLinePillText(line: PriceLine, figures: PriceLineFigures): string {
  const { kind, label } = line;
  if (line.labelAt) return line.labelAt(figures.refPrice);
  if (line.exactLabel) return label ?? "";
  const short = priceLineShortLabel(line);
  if (kind === "liq" || kind === "stopout" || kind === "liqpreview" || kind === "be") return label || short;
  const price = formatPrice(line.price, figures.digits);
  if (kind === "entry") return `Entry ${price}`;
  if (kind === "alert") return `${short} ${price}`;

  const { pipSize, refPrice } = figures;
  const { moveMoney = 0 } = line;
  const distance = Math.abs(line.price - refPrice);
  const pips = pipSize > 0 ? Math.round(distance / pipSize) : 0;
  // Leave out a distance that would be rounded to 0 pips. For cheap coins, a pip can be more than the whole price.
  const text = `${short} ${price}${pips === 0 && distance > 0 ? "" : ` · ${pips}p`}`;
  if (!(moveMoney > 0)) return text;
  return `${text} · ${formatProfit((kind === "sl" ? -1 : 1) * distance * moveMoney, 0)}`;
}

/**
 * Returns the beginning of a pill's text, such as "Long 0.10 1.1234", without the profit or distance after it. Use this
 * part in the name of a button, because screen readers read the focused button's name again whenever it changes.
 */
export const steadyPart = (text: string): string => text.split(" · ")[0] ?? "";

/** Returns a suffix such as " · +12.50 USD", or an empty string if the amount isn't known. */
export function moneySuffix(amount: number | null, currency: string | null): string {
  if (amount === null || !Number.isFinite(amount)) return "";
  return ` · ${formatProfit(amount, Math.abs(amount) >= 100 ? 0 : 2)}${currency ? ` ${currency}` : ""}`;
}

/** Returns the label of a stop or target. Set `showSide` if the pair has both long and short positions. */
export function sltpLineLabel(
  kind: "sl" | "tp",
  side: "long" | "short" | null,
  showSide: boolean,
  text: string,
  sideText: (side: "long" | "short") => string,
): string {
  return `${kind.toUpperCase()} ${showSide && side ? `${sideText(side)} ` : ""}${text}`;
}
