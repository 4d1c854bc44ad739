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
    const most = Date.now() - time;
    this._difference = Math.min(most, Math.max(this._difference, most - questionAgeMs));
  }

  /** How long ago a message was written; at least one must have been heard. */
  ageOf(time: number): number {
    return Date.now() - time - this._difference;
  }

  /** What this clock says when the computer's says `stamp`. The same, until something was heard. */
  at(stamp: number): number {
    const isSure = Number.isFinite(this._difference) && Math.abs(this._difference) >= UNSURE_MS;
    return isSure ? stamp - this._difference : stamp;
  }
}

/** That of the maker's server. */
export const serverClock = new ForeignClock();

/** The time of day in ms for whatever happens elsewhere: bars, events, and what the server has checked. */
export const worldTime = (stamp = Date.now()): number => serverClock.at(stamp);
