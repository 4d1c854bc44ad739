/** The length of each timeframe in seconds. A month counts as 30 days, except when the start of a bar is calculated. */
export const TIMEFRAME_SECONDS = {
  M1: 60,
  M5: 300,
  M15: 900,
  M30: 1_800,
  H1: 3_600,
  H4: 14_400,
  D1: 86_400,
  W1: 604_800,
  MN: 2_592_000,
} as const;

export type TimeframeCode = keyof typeof TIMEFRAME_SECONDS;

/** In the order in which the user sees the timeframes. */
export const TIMEFRAME_CODES = Object.keys(TIMEFRAME_SECONDS) as TimeframeCode[];

const { W1: WEEK, MN: _, ...FIXED } = TIMEFRAME_SECONDS;
/** The timeframes whose bars start at multiples of their length since 1970. Weeks and months don't. */
export const FIXED_TIMEFRAME_SECONDS = FIXED;

export const FUTURE_BARS_DEFAULT = 200;
export const FUTURE_BARS_MIN = 80;
export const FUTURE_BARS_MAX = 500;

/** Returns one hour for an unknown timeframe. */
export function timeframeSeconds(code: string): number {
  return Object.hasOwn(TIMEFRAME_SECONDS, code) ? TIMEFRAME_SECONDS[code as TimeframeCode] : TIMEFRAME_SECONDS.H1;
}

/** Returns the start of the bar that contains the time `ms`, and the start of the next bar, both in seconds. */
export function barBucket(timeframe: string, ms: number): { time: number; nextTime: number } | null {
  if (!(ms > 0) || !isValidDate(ms)) return null;
  const bucket = bucketOf(timeframe, ms);
  return bucket && bucket.nextTime > bucket.time && isValidDate(bucket.nextTime * 1000) ? bucket : null;
}

function bucketOf(timeframe: string, ms: number): { time: number; nextTime: number } | null {
  if (Object.hasOwn(FIXED, timeframe)) {
    const length = FIXED[timeframe as keyof typeof FIXED];
    const time = Math.floor(ms / 1000 / length) * length;
    return { time, nextTime: time + length };
  }
  const date = new Date(ms);
  if (timeframe === "W1") {
    const daysSinceMonday = (date.getUTCDay() + 6) % 7;
    const time = date.setUTCHours(0, 0, 0, 0) / 1000 - daysSinceMonday * FIXED.D1;
    return { time, nextTime: time + WEEK };
  }
  if (timeframe === "MN") return { time: monthStart(date, 0), nextTime: monthStart(date, 1) };
  return null;
}

/**
 * Returns the start of the bar that runs at `now`, or null if the last loaded bar is still running. Counts in steps
 * from the last bar, because a broker's day doesn't have to begin at midnight UTC.
 */
export function currentBarStart(lastTime: number, timeframe: string, now: number): number | null {
  if (!Number.isFinite(lastTime) || !Number.isFinite(now)) return null;
  if (timeframe === "MN") {
    const last = new Date(lastTime * 1000);
    const today = new Date(now * 1000);
    const months = (today.getUTCFullYear() - last.getUTCFullYear()) * 12 + today.getUTCMonth() - last.getUTCMonth();
    return months > 0 ? monthStart(last, Math.min(months, 1200)) : null;
  }
  const length = timeframeSeconds(timeframe);
  return now < lastTime + length ? null : lastTime + Math.floor((now - lastTime) / length) * length;
}

export function clampFutureBars(value: unknown): number {
  if (typeof value !== "number" || !Number.isFinite(value)) return FUTURE_BARS_DEFAULT;
  return Math.min(FUTURE_BARS_MAX, Math.max(FUTURE_BARS_MIN, Math.round(value)));
}

/**
 * Returns the times of `count` empty bars after the last bar. Without `timeframe`, each bar lasts `seconds`. With
 * `timeframe`, months have their real lengths, and the result is empty if `lastTime` isn't the start of a bar.
 */
export function futureTimePoints(
  lastTime: number,
  seconds: number,
  count: number = FUTURE_BARS_DEFAULT,
  timeframe?: string,
): { time: number }[] {
  const slots = clampFutureBars(count);
  if (!(seconds > 0) || !Number.isFinite(lastTime + slots * seconds)) return [];
  if (!timeframe) return Array.from({ length: slots }, (_, at) => ({ time: lastTime + (at + 1) * seconds }));
  const points: { time: number }[] = [];
  for (let time = lastTime; points.length < slots; ) {
    const bucket = barBucket(timeframe, time * 1000);
    if (bucket?.time !== time) return [];
    time = bucket.nextTime;
    points.push({ time });
  }
  return points;
}

const isValidDate = (ms: number) => !Number.isNaN(new Date(ms).getTime());

const monthStart = (date: Date, later: number) => Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + later, 1) / 1000;
