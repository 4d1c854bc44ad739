/** A bridge with accounts reports twice a second. One that has none may rest, but it answers when it is asked. */
const ASK_EVERY = 5;
const QUIET_LIMIT = 15;
/** It may be fetching a long history, and reports nothing meanwhile. */
const BUSY_LIMIT = 45;
/** What a hung bridge has not read yet, it would carry out whenever it wakes, at the price of that moment. */
const TRADE_LIMIT = 8;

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
  private _isBusy = false;

  judge({ spoke, open }: Look): "fine" | "ask" | "hung" {
    if (spoke) {
      this._looks = 0;
      this._looksWithTrade = 0;
      this._isBusy = false;
      return "fine";
    }
    this._looks += 1;
    // A request that was given up keeps the bridge busy all the same.
    this._isBusy ||= open.length > 0;
    this._looksWithTrade = open.includes("trade") ? this._looksWithTrade + 1 : 0;
    if (this._looksWithTrade >= TRADE_LIMIT || this._looks >= (this._isBusy ? BUSY_LIMIT : QUIET_LIMIT)) return "hung";
    return this._looks % ASK_EVERY === 0 ? "ask" : "fine";
  }
}
