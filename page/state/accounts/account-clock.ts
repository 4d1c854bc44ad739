import { createPersistedStore, repairEntries } from "../storage/create-store";

const HOUR = 3600;

/**
 * By how many seconds the times of an account's bars run ahead of UTC. Most brokers have their day end when New York
 * closes, so that their clock changes with the summer time there: bars of last summer run further ahead than today's.
 */
export type BarsAhead = number | "newYorkClose";

/** By connection. Kept, since an account tells its clock with its prices only, and a closed market has none. */
export const AccountClockStore = createPersistedStore<{ ahead: Readonly<Record<string, BarsAhead>> }>(
  {
    key: "brantel-account-clocks-v1",
    merge: (stored) => ({
      ahead: repairEntries(stored, "ahead", (ahead) =>
        ahead === "newYorkClose" || Number.isFinite(ahead) ? (ahead as BarsAhead) : undefined,
      ),
    }),
  },
  () => ({ ahead: {} }),
);

/** Takes what the account's newest bars tell. What isn't sure is the least that the clock runs ahead. */
export function tellAccountClock(connectionId: string, seconds: number, isSure = true, now = Date.now() / 1000): void {
  const known = AccountClockStore.getState().ahead[connectionId];
  const ahead = seconds === aheadAt("newYorkClose", now) ? "newYorkClose" : seconds;
  if (ahead === known || (!isSure && known !== undefined && seconds <= aheadAt(known, now))) return;
  AccountClockStore.setState((state) => ({ ahead: { ...state.ahead, [connectionId]: ahead } }));
}

/** In seconds, at an instant of UTC. */
export const aheadAt = (ahead: BarsAhead, utc: number): number =>
  ahead !== "newYorkClose" ? ahead : isSummerInNewYork(utc) ? 3 * HOUR : 2 * HOUR;

/** From two o'clock on the second Sunday in March to two o'clock on the first in November. */
function isSummerInNewYork(utc: number): boolean {
  const year = new Date(utc * 1000).getUTCFullYear();
  return utc >= firstSunday(year, 2, 8) + 7 * HOUR && utc < firstSunday(year, 10, 1) + 6 * HOUR;
}

/** The midnight of UTC that begins the first Sunday from a day of a month on. */
function firstSunday(year: number, month: number, day: number): number {
  const from = new Date(Date.UTC(year, month, day));
  return from.setUTCDate(day + ((7 - from.getUTCDay()) % 7)) / 1000;
}
