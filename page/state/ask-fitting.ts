import { t } from "../texts";
import { formatShortDateTime } from "../texts/times";
import { errorText } from "./error-text";
import type { PartialList } from "./partial-list";
import { worldTime } from "./when";

const DAY_MS = 86_400_000;

/** Requests `size` items. If the answer is too large, requests half as many, and so on down to `least`. */
export async function askFitting<T>(ask: (size: number) => Promise<T>, size: number, least: number): Promise<T> {
  try {
    return await ask(size);
  } catch (error) {
    // The bridge program and the main process both use these words when an answer is too large.
    if (size <= least || !/too large/i.test(errorText(error))) throw error;
  }
  return askFitting(ask, Math.max(least, Math.floor(size / 2)), least);
}

/** Loads the rows of the last `days` days. If one answer can't hold them, loads fewer days, and `missing` says so. */
export const askDays = <T>(ask: (days: number) => Promise<readonly T[]>, days: number): Promise<PartialList<T>> =>
  askFitting(
    async (fitting) => ({
      rows: await ask(fitting),
      missing: fitting < days ? [allBefore(worldTime() - fitting * DAY_MS)] : [],
    }),
    days,
    1,
  );

export const allBefore = (ms: number): string => t("common.before", { time: formatShortDateTime(ms) });
