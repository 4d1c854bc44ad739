/** So long all messages must say that the difference has grown: the computer's clock was set, or it runs fast. */
const BELIEVED_AFTER_MS = 10_000;
/** Below it, the difference may be that of the way. */
const UNSURE_MS = 2000;

/**
 * The clock of a server, read by its messages. The computer's own may be minutes off, and nobody notices. Each message was
 * written before it came: the smallest difference between the two clocks is the true one, and what exceeds it is age.
 */
export class ForeignClock {
  private _difference = Number.POSITIVE_INFINITY;
  /** The smallest since a moment of the computer's clock, which takes over in its time. */
  private _latest = Number.POSITIVE_INFINITY;
  private _since = Number.NEGATIVE_INFINITY;

  /** A message says when it was written, in ms. */
  hear(time: number): void {
    if (!Number.isFinite(time)) return;
    const now = Date.now();
    if (Math.abs(now - this._since) >= BELIEVED_AFTER_MS) {
      this._difference = this._latest;
      this._latest = Number.POSITIVE_INFINITY;
      this._since = now;
    }
    this._latest = Math.min(this._latest, now - time);
    this._difference = Math.min(this._difference, this._latest);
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
