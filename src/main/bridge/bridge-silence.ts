/** A bridge with accounts reports twice a second. One that has none may rest, but it answers when it is asked. */
const ASK_EVERY = 5;
/**
 * It may be fetching a long history, or wait out the minute that a MetaTrader has to start and sign in, and reports nothing
 * meanwhile. Ended for that, it would begin with the same MetaTrader again, and no account would ever come up.
 */
const SILENCE_LIMIT = 90;
/**
 * What a hung bridge has not read yet, it would carry out whenever it wakes, at the price of that moment. But a broker
 * may take ten seconds and more for one order, and a bridge that waits for it reports nothing either: ended then, its
 * answer would be lost, and an order that was filled would look like one that may not have been. So it has nearly the
 * 15 seconds after which the request itself is given up; later, the trader may already have ordered again.
 */
const TRADE_LIMIT = 13;

export interface Look {
  /** Whether the bridge wrote anything since the last look. */
  spoke: boolean;
  /** The methods that it has not answered yet. */
  open: readonly string[];
}

/**
 * Tells a hung bridge from a quiet or a slow one. Its measure are the looks, one a second, and not the clock: while the
 * computer slept nobody looked.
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
    // An order that was given up meanwhile waits in the pipe all the same.
    if (this._looksWithTrade > 0 || open.includes("trade")) this._looksWithTrade += 1;
    if (this._looksWithTrade >= TRADE_LIMIT || this._looks >= SILENCE_LIMIT) return "hung";
    return this._looks % ASK_EVERY === 0 ? "ask" : "fine";
  }
}
