/** What a figure usually means for the price. Null if the figure isn't known. */
export type WeatherReading = { lesart: "bullisch" | "baerisch" | "neutral"; stark: boolean } | null;

export type Weather = "sonne" | "sonneWolke" | "wolke" | "regen" | "gewitter";

const NEUTRAL: WeatherReading = { lesart: "neutral", stark: false };
type Figure = number | null;
const isKnown = (figure: Figure): figure is number => figure !== null && Number.isFinite(figure);

/**
 * Interprets the funding rate, in percent. If the rate is above 0, the holders of long positions pay the holders of
 * short positions. A high rate means that most traders are long, so the price is expected to fall. A rate far below 0
 * means the opposite.
 */
export function fundingReading(pct: Figure): WeatherReading {
  if (!isKnown(pct)) return null;
  if (Math.abs(pct) < 0.05) return NEUTRAL;
  return { lesart: pct > 0 ? "baerisch" : "bullisch", stark: Math.abs(pct) >= 0.1 };
}

/**
 * Interprets the change of the open interest. A rise means new money, which confirms the direction of the price. Both
 * arguments are in percent over 24 hours.
 */
export function openInterestReading(changePct: Figure, pricePct: Figure): WeatherReading {
  if (!isKnown(changePct) || !isKnown(pricePct)) return null;
  if (changePct < 2 || Math.abs(pricePct) < 0.5) return NEUTRAL;
  return { lesart: pricePct > 0 ? "bullisch" : "baerisch", stark: changePct >= 8 };
}

const LEAST_LIQUIDATED_USD = 500_000;

export function liquidationReading(longUsd: Figure, shortUsd: Figure): WeatherReading {
  if (!isKnown(longUsd) || !isKnown(shortUsd)) return null;
  if (longUsd + shortUsd < LEAST_LIQUIDATED_USD) return NEUTRAL;
  if (longUsd >= 2 * shortUsd) return { lesart: "baerisch", stark: longUsd >= 5 * shortUsd };
  if (shortUsd >= 2 * longUsd) return { lesart: "bullisch", stark: shortUsd >= 5 * longUsd };
  return NEUTRAL;
}

/** Interprets the ratio between the market value of all coins and the price that their holders paid. */
export function mvrvReading(mvrv: Figure): WeatherReading {
  if (!isKnown(mvrv)) return null;
  if (mvrv >= 1 && mvrv <= 3) return NEUTRAL;
  return mvrv < 1 ? { lesart: "bullisch", stark: mvrv < 0.85 } : { lesart: "baerisch", stark: mvrv > 3.5 };
}

/**
 * Combines the readings of a coin's figures into the weather that the panel shows, from `gewitter` (prices should fall)
 * to `sonne` (prices should rise). Returns null if no figure is known.
 */
export function weatherFromReadings(readings: readonly WeatherReading[]): Weather | null {
  const known = readings.filter((reading) => reading !== null);
  if (known.length === 0) return null;
  const score = known.reduce((sum, { lesart, stark }) => {
    const sign = lesart === "bullisch" ? 1 : lesart === "baerisch" ? -1 : 0;
    return sum + sign * (stark ? 2 : 1);
  }, 0);
  if (score >= 1) return score >= 3 ? "sonne" : "sonneWolke";
  if (score <= -1) return score <= -3 ? "gewitter" : "regen";
  return "wolke";
}
