import { createPersistedStore, repairEntries } from "../storage/create-store";
import { serverClock, worldTime } from "../when";
import { onOtherAccount } from "./identity";

const HOUR = 3600;

/** Most brokers have their day end when New York closes, and change their clock with it. Some change it with Europe. */
const CHANGING = ["newYorkClose", "europe"] as const;

/**
 * By how many seconds the times of an account's bars run ahead of UTC. Where that changes, bars of last summer run further
 * ahead than today's.
 */
export type BarsAhead = number | (typeof CHANGING)[number];

interface AccountClocks {
  ahead: Readonly<Record<string, BarsAhead>>;
  /** Those whose deals are dated by the clock of their bars, too. */
  ofDeals: Readonly<Record<string, true>>;
}

/** By connection. Kept, since an account tells its clock with its prices only, and a closed market has none. */
export const AccountClockStore = createPersistedStore<AccountClocks>(
  {
    key: "brantel-account-clocks-v1",
    merge: (stored) => ({
      ahead: repairEntries(stored, "ahead", (ahead) =>
        CHANGING.some((clock) => clock === ahead) || Number.isFinite(ahead) ? (ahead as BarsAhead) : undefined,
      ),
      ofDeals: repairEntries(stored, "ofDeals", (isSo) => isSo === true || undefined),
    }),
  },
  () => ({ ahead: {}, ofDeals: {} }),
);

onOtherAccount((connectionId) =>
  AccountClockStore.setState(
    ({ ahead: { [connectionId]: _, ...ahead }, ofDeals: { [connectionId]: __, ...ofDeals } }) => ({
      ahead,
      ofDeals,
    }),
  ),
);

/** Takes what the account's newest bars tell. What isn't sure is the least that the clock runs ahead. */
export function tellAccountClock(connectionId: string, seconds: number, isSure = true, now = worldTime() / 1000): void {
  const known = AccountClockStore.getState().ahead[connectionId];
  const isRight = (ahead: BarsAhead) => aheadAt(ahead, now) === seconds;
  // For most of the year several clocks say the same: the one that was also right before stays.
  if (known !== undefined && (isRight(known) || (!isSure && seconds <= aheadAt(known, now)))) return;
  const ahead = CHANGING.find(isRight) ?? seconds;
  AccountClockStore.setState((state) => ({ ahead: { ...state.ahead, [connectionId]: ahead } }));
}

/**
 * Some brokers date their deals by their own clock. What is dated well ahead of the world proves it, but not ahead of a
 * computer that may be hours behind. In seconds.
 */
export function tellDealTime(connectionId: string, newest: number): void {
  if (!serverClock.isHeard) return;
  const { ahead, ofDeals } = AccountClockStore.getState();
  const now = worldTime() / 1000;
  const most = aheadAt(ahead[connectionId] ?? 0, now);
  if (most > 0 && newest > now + most / 2 && !ofDeals[connectionId])
    AccountClockStore.setState({ ofDeals: { ...ofDeals, [connectionId]: true } });
}

/** When a deal was made, by UTC, in seconds; 0 stays what isn't known. */
export function dealTime(connectionId: string, time: number): number {
  const { ahead, ofDeals } = AccountClockStore.getState();
  return time && ofDeals[connectionId] ? utcOfBarTime(time, ahead[connectionId] ?? 0) : time;
}

/** When it was, by UTC, what a bar's time or a chart says. */
export const utcOfBarTime = (time: number, ahead: BarsAhead): number =>
  time - aheadAt(ahead, time - aheadAt(ahead, time));

/** In seconds, at an instant of UTC. */
export function aheadAt(ahead: BarsAhead, utc: number): number {
  if (typeof ahead === "number") return ahead;
  const isSummer = ahead === "europe" ? isSummerInEurope(utc) : isSummerInNewYork(utc);
  return isSummer ? 3 * HOUR : 2 * HOUR;
}

/** From two o'clock on the second Sunday in March to two o'clock on the first in November. */
function isSummerInNewYork(utc: number): boolean {
  const year = new Date(utc * 1000).getUTCFullYear();
  return utc >= firstSunday(year, 2, 8) + 7 * HOUR && utc < firstSunday(year, 10, 1) + 6 * HOUR;
}

/** From the last Sunday in March to the last in October, each at one o'clock of UTC. */
function isSummerInEurope(utc: number): boolean {
  const year = new Date(utc * 1000).getUTCFullYear();
  return utc >= firstSunday(year, 2, 25) + HOUR && utc < firstSunday(year, 9, 25) + HOUR;
}

/** The midnight of UTC that begins the first Sunday from a day of a month on. */
function firstSunday(year: number, month: number, day: number): number {
  const from = new Date(Date.UTC(year, month, day));
  return from.setUTCDate(day + ((7 - from.getUTCDay()) % 7)) / 1000;
}
