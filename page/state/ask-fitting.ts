import { t } from "../texts";
import { formatShortDateTime } from "../texts/times";
import { errorText } from "./error-text";
import type { Told } from "./told";
import { worldTime } from "./when";

const DAY_MS = 86_400_000;

/** What is too large for one answer is asked for again, half as much each time, down to `least`. */
export async function askFitting<T>(ask: (size: number) => Promise<T>, size: number, least: number): Promise<T> {
  try {
    return await ask(size);
  } catch (error) {
    // Bridge and host say it in these words.
    if (size <= least || !/too large/i.test(errorText(error))) throw error;
  }
  return askFitting(ask, Math.max(least, Math.floor(size / 2)), least);
}

/** The newest of so many days, as far back as one answer holds them. */
export const askDays = <T>(ask: (days: number) => Promise<readonly T[]>, days: number): Promise<Told<T>> =>
  askFitting(
    async (fitting) => ({
      rows: await ask(fitting),
      missing: fitting < days ? [allBefore(worldTime() - fitting * DAY_MS)] : [],
    }),
    days,
    1,
  );

export const allBefore = (ms: number): string => t("common.before", { time: formatShortDateTime(ms) });
