import type { BitgetMarket } from "../../feeds/market-types";
import { type BitgetPriceTick, BitgetTickerStream } from "../../feeds/streams/bitget-ticker";
import { applyTickToBar } from "./apply-tick-to-bar";
import type { LiveBars } from "./live-bars";

const SILENCE_MS = 20_000;

export interface BitgetPrices {
  symbol: string;
  marketType: BitgetMarket;
  timeframe: string;
  /** Returns true while the panel still shows the data for which `followBitgetPrices` was called. */
  isCurrent(): boolean;
  setLastTickMs(ms: number): void;
  /** Requests the exchange's own candles, to replace those that were built from live prices. */
  requestRecovery(): void;
}

/** Updates the newest bar with the exchange's public prices. Returns a function that stops the updates. */
export function followBitgetPrices(source: BitgetPrices, live: LiveBars): () => void {
  const { symbol, marketType, timeframe } = source;
  let previousMs = 0;
  source.setLastTickMs(0);

  const onPrice = (tick: BitgetPriceTick) => {
    const newest = live.newest();
    if (!newest || tick.marketType !== marketType || !source.isCurrent()) return;
    const applied = applyTickToBar(newest, tick, timeframe, previousMs);
    if (!applied) return;
    const { bar, isNew, tickMs } = applied;
    const afterSilence = tickMs - previousMs > SILENCE_MS;
    previousMs = tickMs;
    source.setLastTickMs(tickMs);
    // A new candle, or the first price after a pause, may lack earlier trades. So load the exchange's own candles.
    if (isNew || afterSilence) source.requestRecovery();
    live.markAlive();
    live.priced();
    if (isNew) live.append(bar);
    else live.replaceNewest(bar);
  };

  const stream = new BitgetTickerStream(symbol, marketType);
  stream.onPrice(onPrice).onClose(() => live.closed());
  stream.connect();
  return () => {
    stream.disconnect();
    live.stop();
  };
}
