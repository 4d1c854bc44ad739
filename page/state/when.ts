/*
 * Each question about time has its one clock, and nobody else asks the computer's:
 *
 * How old is it? May it still be shown, or sent?      steadyNow
 * Have I waited long enough to say "there is none"?   awakeNow
 * When was it, for others? And for the next page?     worldTime
 * What does the clock on the wall say? Which day?     wallNow; in views useNow, useToday
 */

/** Counts sleep and clocks that are set as age. */
export { clockStampOf, steadyNow, steadyTimeOf } from "../../src/page-api/steady-clock";

/** Milliseconds that no sleep and no clock that is set makes longer, but where the computer counts its sleep itself. */
export const awakeNow = (): number => performance.now();

/** The computer's own clock in ms, which may be minutes off. */
export const wallNow = (): number => Date.now();

/** Below it, the difference may be that of the way. */
const UNSURE_MS = 2000;

/**
 * The clock of a server, read by its messages. The computer's own may be minutes off, and nobody notices. Each message was
 * written before it came: the smallest difference between the two clocks is the true one, and what exceeds it is age. Only an
 * answer can show that the difference has grown, as when the computer's clock was set: a line that brings all its messages
 * late looks the same.
 */
export class ForeignClock {
  private _difference = Number.POSITIVE_INFINITY;

  /** A message says when it was written, in ms. One that was asked for is no older than the question. */
  hear(time: number, questionAgeMs = Number.POSITIVE_INFINITY): void {
    if (!Number.isFinite(time)) return;
    const most = wallNow() - time;
    this._difference = Math.min(most, Math.max(this._difference, most - questionAgeMs));
  }

  get isHeard(): boolean {
    return Number.isFinite(this._difference);
  }

  /** How long ago a message was written; at least one must have been heard. */
  ageOf(time: number): number {
    return wallNow() - time - this._difference;
  }

  /** What this clock says when the computer's says `stamp`. The same, until something was heard. */
  at(stamp: number): number {
    const isSure = this.isHeard && Math.abs(this._difference) >= UNSURE_MS;
    return isSure ? Math.round(stamp - this._difference) : stamp;
  }
}

/** That of the maker's server. */
export const serverClock = new ForeignClock();

/** The time in ms for whatever happens elsewhere or is kept: bars, events, and what the server has checked. */
export const worldTime = (stamp = wallNow()): number => serverClock.at(stamp);
