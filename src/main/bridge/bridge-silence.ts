/**
 * The bridge is checked every second. After this many checks in a row without any output, the bridge gets a request, to
 * find out whether it still answers. A bridge with accounts writes twice a second, but a bridge without accounts can be
 * silent.
 */
const ASK_EVERY = 5;
/**
 * After this many checks (one per second) in a row without any output, the bridge counts as hanging. The bridge may be
 * silent for a minute while it loads a long history, or while a MetaTrader starts and signs in. If the bridge were
 * ended because of this silence, it would begin with the same MetaTrader again, and no account would ever connect.
 */
const SILENCE_LIMIT = 90;
/**
 * After this many checks (one per second) in a row without any output, a bridge that hasn't answered an order counts as
 * hanging. The number can't be smaller: a broker may take more than ten seconds for an order, and the bridge is silent
 * while it waits. If the bridge were ended too early, its answer would be lost, and nobody would know whether the order
 * was filled. But the bridge must be ended within 15 seconds, because the request times out then: the user may order
 * again, and a hanging bridge would still carry out the first order if it woke up.
 */
const TRADE_LIMIT = 13;

export interface Look {
  /** True if the bridge has written anything since the last check. */
  spoke: boolean;
  /** The methods of all requests that the bridge hasn't answered yet. */
  open: readonly string[];
}

/**
 * Decides whether the bridge hangs, or is only quiet or slow. Counts checks, one per second, instead of measuring the
 * time, because nothing is checked while the computer sleeps.
 */
export class BridgeSilence {
  private _looks = 0;
  private _looksWithTrade = 0;

  judge({ spoke, open }: Look): "fine" | "ask" | "hung" {
    if (spoke) {
      this._looks = 0;
      this._looksWithTrade = 0;
      return "fine";
    }
    this._looks += 1;
    // An order that has timed out is no longer in `open`, but still waits in the bridge's input. So once an order was
    // open, count every further check at which the bridge is still silent.
    if (this._looksWithTrade > 0 || open.includes("trade")) this._looksWithTrade += 1;
    if (this._looksWithTrade >= TRADE_LIMIT || this._looks >= SILENCE_LIMIT) return "hung";
    return this._looks % ASK_EVERY === 0 ? "ask" : "fine";
  }
}
