/*
 * Use the right clock for each question, and never read the computer's clock directly:
 *
 * How old is this? May it still be shown or sent?     steadyNow
 * Has the program waited long enough for an answer?   awakeNow
 * When did this happen, for storage or other systems? worldTime
 * What time or day does the user's own clock show?    wallNow; in components useNow, useToday
 */

/** For measuring age: these times include the computer's sleep and never run backwards when its clock is changed. */
export { clockStampOf, steadyNow, steadyTimeOf } from "../../src/page-api/steady-clock";

/** Returns a time in ms for measuring how long the program has waited. Most systems leave out the computer's sleep. */
export const awakeNow = (): number => performance.now();

/** Returns the time of the computer's own clock in ms, which can be wrong by minutes. */
export const wallNow = (): number => Date.now();

/** A smaller difference between two clocks is ignored, because it may only be the delay of the messages. */
const UNSURE_MS = 2000;

/**
 * Estimates the clock of a server from the times in its messages, because the computer's own clock can be wrong by
 * minutes. When a message arrives, the computer's time minus the time in the message is the difference between the two
 * clocks plus the delay of the message. So the smallest result of all messages is the best estimate of the difference.
 *
 * If all later results are larger, either the computer's clock was changed, or the messages have a longer delay. Only
 * the answer to a request shows which of the two is true, because an answer can't be older than its request.
 */
export class ForeignClock {
  private _difference = Number.POSITIVE_INFINITY;

  /**
   * Call when a message arrives, with the time in ms at which the server wrote it. If the message is an answer, also
   * pass how many ms ago its request was sent.
   */
  hear(time: number, questionAgeMs = Number.POSITIVE_INFINITY): void {
    if (!Number.isFinite(time)) return;
    const most = wallNow() - time;
    this._difference = Math.min(most, Math.max(this._difference, most - questionAgeMs));
  }

  get isHeard(): boolean {
    return Number.isFinite(this._difference);
  }

  /** Returns the age in ms of a message that the server wrote at `time`. Call `hear` at least once before. */
  ageOf(time: number): number {
    return wallNow() - time - this._difference;
  }

  /** Converts a time of the computer's clock to the server's clock, unless their difference is unknown or small. */
  at(stamp: number): number {
    const isSure = this.isHeard && Math.abs(this._difference) >= UNSURE_MS;
    return isSure ? Math.round(stamp - this._difference) : stamp;
  }
}

export const serverClock = new ForeignClock();

/**
 * Converts a time of the computer's clock to the server's clock, in ms. Default: now. Use this time for everything that
 * is stored or compared with times from elsewhere, such as bars and events.
 */
export const worldTime = (stamp = wallNow()): number => serverClock.at(stamp);
