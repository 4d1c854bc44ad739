import { createPersistedStore, repairEntries } from "../storage/create-store";
import { serverClock, worldTime } from "../when";
import { onOtherAccount } from "./identity";

const HOUR = 3600;

/** Time zones with summer time. Most brokers use "newYorkClose": their day ends when the market in New York closes. */
const CHANGING = ["newYorkClose", "europe"] as const;

/**
 * How many seconds the times of an account's bars are ahead of UTC. In a time zone with summer time, this depends on
 * the date, so the value is then the name of the time zone.
 */
export type BarsAhead = number | (typeof CHANGING)[number];

interface AccountClocks {
  ahead: Readonly<Record<string, BarsAhead>>;
  /** The accounts that report the times of their deals in the time zone of their bars. Other accounts use UTC. */
  ofDeals: Readonly<Record<string, true>>;
}

/**
 * The clock of each account, by connection id. It is stored, because it can be calculated only from new prices, and
 * there are none while the market is closed.
 */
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

/** Stores how far the account's newest bars are ahead of UTC. If `isSure` is false, `seconds` is only the minimum. */
export function tellAccountClock(connectionId: string, seconds: number, isSure = true, now = worldTime() / 1000): void {
  const known = AccountClockStore.getState().ahead[connectionId];
  const isRight = (ahead: BarsAhead) => aheadAt(ahead, now) === seconds;
  // Keep the stored value unless `seconds` contradicts it. For most of the year, all time zones in `CHANGING` are
  // equally far ahead of UTC, so `seconds` alone doesn't show which of them the account uses.
  if (known !== undefined && (isRight(known) || (!isSure && seconds <= aheadAt(known, now)))) return;
  const ahead = CHANGING.find(isRight) ?? seconds;
  AccountClockStore.setState((state) => ({ ahead: { ...state.ahead, [connectionId]: ahead } }));
}

/**
 * Detects whether the account reports the times of its deals in the time zone of its bars instead of UTC. That time
 * zone can be hours ahead of UTC, so a new deal then seems to be in the future. `newest` is the time of the newest deal
 * in seconds. Does nothing until the server's time is known, because the computer's own clock can be hours slow.
 */
export function tellDealTime(connectionId: string, newest: number): void {
  if (!serverClock.isHeard) return;
  const { ahead, ofDeals } = AccountClockStore.getState();
  const now = worldTime() / 1000;
  const most = aheadAt(ahead[connectionId] ?? 0, now);
  if (most > 0 && newest > now + most / 2 && !ofDeals[connectionId])
    AccountClockStore.setState({ ofDeals: { ...ofDeals, [connectionId]: true } });
}

/**
 * Returns the time of a deal in UTC, in seconds. Converts it only for accounts in `ofDeals`, because all other accounts
 * already report UTC. An unknown time is 0 and stays 0.
 */
export function dealTime(connectionId: string, time: number): number {
  const { ahead, ofDeals } = AccountClockStore.getState();
  return time && ofDeals[connectionId] ? utcOfBarTime(time, ahead[connectionId] ?? 0) : time;
}

/** Converts the time of a bar to UTC, in seconds. */
export const utcOfBarTime = (time: number, ahead: BarsAhead): number =>
  time - aheadAt(ahead, time - aheadAt(ahead, time));

/** Returns how many seconds the account's clock is ahead of UTC at the time `utc`, which is in seconds. */
export function aheadAt(ahead: BarsAhead, utc: number): number {
  if (typeof ahead === "number") return ahead;
  const isSummer = ahead === "europe" ? isSummerInEurope(utc) : isSummerInNewYork(utc);
  return isSummer ? 3 * HOUR : 2 * HOUR;
}

/** Summer time lasts from the second Sunday in March to the first Sunday in November, each at 2:00 local time. */
function isSummerInNewYork(utc: number): boolean {
  const year = new Date(utc * 1000).getUTCFullYear();
  return utc >= firstSunday(year, 2, 8) + 7 * HOUR && utc < firstSunday(year, 10, 1) + 6 * HOUR;
}

/** Summer time lasts from the last Sunday in March to the last Sunday in October, each at 1:00 UTC. */
function isSummerInEurope(utc: number): boolean {
  const year = new Date(utc * 1000).getUTCFullYear();
  return utc >= firstSunday(year, 2, 25) + HOUR && utc < firstSunday(year, 9, 25) + HOUR;
}

/** Returns midnight UTC of the first Sunday on or after a date, in seconds. `month` begins at 0. */
function firstSunday(year: number, month: number, day: number): number {
  const from = new Date(Date.UTC(year, month, day));
  return from.setUTCDate(day + ((7 - from.getUTCDay()) % 7)) / 1000;
}
