import { isSoundBar, sortUniqueBars } from "../../state/prices/candles";
import type { Candle } from "../../state/types";
import { withNumbers } from "../numbers";

/** Reads the server's bars, which may be in any order and contain numbers as strings. Leaves out invalid bars. */
export const serverBars = (bars: readonly Candle[]): Candle[] =>
  sortUniqueBars(
    bars.map((bar) => withNumbers(bar, ["time", "open", "high", "low", "close", "volume"])).filter(isSoundBar),
  );
