import type { PriceProcess } from "../../market";
import { hashText, Noise } from "../../market/noise";
import type { Bar } from "../../types";

/** [assumed leverage, share of the new positions that use it] */
const LEVERAGES = [
  [10, 0.3],
  [25, 0.35],
  [50, 0.25],
  [100, 0.1],
] as const;
const CLOSE_REACH = 0.04;
/**
 * The liquidations are added up in price steps. The size of a step is 40 % of the current price, divided by this number
 * and rounded up to 1, 2 or 5 times a power of ten. With `isFine`, the steps are about five times smaller.
 */
const STEPS = 130;

type Side = "longUsd" | "shortUsd";

/**
 * Estimates at which prices positions would be liquidated. Positions are opened in every hour. They are removed when
 * the price reaches their liquidation price.
 */
export function liquidationZonesOf(market: PriceProcess, symbol: string, hours: number, isFine: boolean) {
  const noise = new Noise(hashText(symbol, market.seed));
  const bars = market.bars(symbol, "H1", isFine ? Math.min(48, hours) : hours);
  const kurs = market.quote(symbol)?.bid ?? 1;
  const raw = (kurs * 0.4) / STEPS / (isFine ? 5 : 1);
  const power = 10 ** Math.floor(Math.log10(raw));
  const stufe = Number(([1, 2, 5].find((digit) => digit * power >= raw) ?? 10) * power);
  const nahbereich = isFine ? { lo: kurs * (1 - CLOSE_REACH), hi: kurs * (1 + CLOSE_REACH) } : undefined;

  const standing = new Map<number, Record<Side, number>>();
  const zellen: { t: number; p: number; usd: number }[] = [];
  for (const bar of bars) {
    const [time, , high, low] = bar;
    for (const step of standing.keys()) if ((step + 1) * stufe > low && step * stufe < high) standing.delete(step);
    open(standing, bar, stufe, kurs, noise);
    for (const [step, { longUsd, shortUsd }] of standing) {
      const p = Number((step * stufe).toFixed(8));
      if (!nahbereich || (p >= nahbereich.lo && p <= nahbereich.hi))
        zellen.push({ t: time, p, usd: Math.round(longUsd + shortUsd) });
    }
  }
  const aktiv = [...standing]
    .map(([step, usd]) => ({ p: Number((step * stufe).toFixed(8)), ...usd }))
    .filter(({ p }) => !nahbereich || (p >= nahbereich.lo && p <= nahbereich.hi));
  const largest = (isWanted: (p: number) => boolean) =>
    aktiv
      .filter(({ p }) => isWanted(p))
      .map(({ p, longUsd, shortUsd }) => ({ p, usd: longUsd + shortUsd }))
      .sort((one, other) => other.usd - one.usd)
      .slice(0, 3);
  return {
    symbol: symbol.replace(/USD$/, ""),
    kurs,
    stufe,
    oiUsd: { gesamt: Math.round(kurs * 180_000) },
    kerzen: bars.map(([t, o, h, l, c]) => ({ t, o, h, l, c })),
    zellen,
    aktiv,
    cluster: { ueber: largest((p) => p > kurs), unter: largest((p) => p <= kurs) },
    ...(nahbereich ? { nahbereich } : {}),
  };
}

function open(
  standing: Map<number, Record<Side, number>>,
  [time, , , , close, volume]: Bar,
  stufe: number,
  kurs: number,
  noise: Noise,
): void {
  noise.at(93, time);
  for (const [leverage, share] of LEVERAGES)
    for (const [side, direction] of [
      ["longUsd", -1],
      ["shortUsd", 1],
    ] as const) {
      const entry = close * (1 + 0.004 * (noise.uniform() - 0.5));
      const step = Math.floor((entry * (1 + (direction * 0.95) / leverage)) / stufe);
      const zone = standing.get(step) ?? { longUsd: 0, shortUsd: 0 };
      zone[side] += volume * kurs * 0.05 * share * (0.3 + noise.uniform());
      standing.set(step, zone);
    }
}
