import type { Candle } from "../../state/types";

export interface PriceStep {
  /** The lower edge of the price step. */
  preis: number;
  volumen: number;
  /** True if the step belongs to the value area. */
  inVa: boolean;
  /** True if the step has much more volume (`hvn`) or much less volume (`lvn`) than the average step. */
  hvn: boolean;
  lvn: boolean;
}

/** How much was traded at each price. */
export interface PriceStepProfile {
  /** The times of the first and the last candle, in seconds. */
  von: number;
  bis: number;
  kerzen: number;
  /** All price steps that a candle touched, from the lowest to the highest. */
  stufen: PriceStep[];
  /** The point of control: the middle of the step with the most volume. */
  poc: number;
  /** The upper and the lower edge of the value area. */
  vah: number;
  val: number;
  gesamt: number;
  /** The volume of the step with the most volume. */
  maxStufe: number;
  hoch: number;
  tief: number;
  schluss: number;
}

export const VALUE_AREA_SHARE = 0.7;

/**
 * Spreads the volume of each candle evenly over the price steps that the candle touches. Returns null if `step` is much
 * too small for the price range: see `fittingStep`.
 */
export function computePriceStepProfile(
  candles: readonly Candle[],
  step: number,
  vaShare = VALUE_AREA_SHARE,
): PriceStepProfile | null {
  const [first, last] = [candles[0], candles.at(-1)];
  if (!first || !last || !(step > 0)) return null;
  const { hoch, tief } = rangeOf(candles);
  const lowest = Math.floor(tief / step);
  const count = Math.floor(hoch / step) - lowest + 1;
  if (!(count > 0 && count <= MAX_STEPS + 1)) return null;

  const volumes = new Float64Array(count);
  const touched = new Uint8Array(count);
  let gesamt = 0;
  for (const { low, high, volume = 0 } of candles) {
    const from = Math.floor(low / step) - lowest;
    const to = Math.floor(high / step) - lowest;
    const share = volume / (to - from + 1);
    gesamt += volume;
    for (let at = from; at <= to; at++) {
      volumes[at] = (volumes[at] as number) + share;
      touched[at] = 1;
    }
  }

  const poc = volumes.reduce((best, volume, at) => (volume > (volumes[best] as number) ? at : best), 0);
  const [bottom, top] = valueArea(volumes, poc, gesamt * vaShare);
  const maxStufe = volumes[poc] as number;
  const mean = gesamt / touched.reduce((sum, one) => sum + one, 0);
  const stufen: PriceStep[] = [];
  volumes.forEach((volumen, at) => {
    if (!touched[at]) return;
    stufen.push({
      preis: (lowest + at) * step,
      volumen,
      inVa: at >= bottom && at <= top,
      hvn: volumen >= 1.8 * mean && volumen >= 0.5 * maxStufe,
      lvn: volumen <= 0.35 * mean,
    });
  });
  return {
    von: first.time,
    bis: last.time,
    kerzen: candles.length,
    stufen,
    poc: (lowest + poc) * step + step / 2,
    vah: (lowest + top + 1) * step,
    val: (lowest + bottom) * step,
    gesamt,
    maxStufe,
    hoch,
    tief,
    schluss: last.close,
  };
}

/**
 * Returns the range of steps around `poc` that holds at least the volume `target`. The range grows towards the
 * neighbour with more volume, and upwards if both have the same.
 */
export function valueArea(volumes: ArrayLike<number>, poc: number, target: number): [bottom: number, top: number] {
  let [bottom, top] = [poc, poc];
  let held = volumes[poc] as number;
  while (held < target) {
    const above = volumes[top + 1] ?? -1;
    const below = volumes[bottom - 1] ?? -1;
    if (above < 0 && below < 0) break;
    if (above >= below) top++;
    else bottom--;
    held += Math.max(above, below);
  }
  return [bottom, top];
}

/** With more steps than this, a profile would block the page, and the steps would be too thin to see. */
const MAX_STEPS = 20_000;

/** Returns `step`, or a larger step if the candles' price range would need more than `MAX_STEPS` steps. */
export function fittingStep(step: number, candles: readonly Candle[]): number {
  const { hoch, tief } = rangeOf(candles);
  let fitting = step;
  // Multiplying by 2.1 and rounding gives the next value of the series 1, 2.5, 5, 10.
  while (fitting > 0 && (hoch - tief) / fitting > MAX_STEPS) fitting = roundStep(fitting * 2.1);
  return fitting;
}

function rangeOf(candles: readonly Candle[]) {
  let [hoch, tief] = [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (const { high, low } of candles) {
    if (high > hoch) hoch = high;
    if (low < tief) tief = low;
  }
  return { hoch, tief };
}

/** Returns a step of about 0.05 % of the price: 1, 2.5 or 5 times a power of ten. */
export const profilePriceStep = (price: number): number => (price > 0 ? roundStep(price * 0.0005) : 1);

/**
 * Rounds to 1, 2.5 or 5 times a power of ten. The power is written as a string such as "1e-4", because the calculated
 * power `10 ** -4` isn't exact, and the error would show in the price labels.
 */
function roundStep(size: number): number {
  const [digits, exponent] = size.toExponential().split("e");
  const mantissa = Number(digits);
  return Number(`${mantissa < 1.75 ? 1 : mantissa < 3.75 ? 2.5 : 5}e${exponent}`);
}
