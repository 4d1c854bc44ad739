import type { Candle } from "../state/types";

/** The last Heikin-Ashi bar. The next bar opens in the middle between this bar's open and close. */
export interface HeikinAshiState {
  time: number;
  open: number;
  close: number;
}

interface StateRef {
  current: HeikinAshiState | null;
}

type Bar = Omit<Candle, "volume">;

export function toHeikinAshi(bars: readonly Bar[], stateRef: StateRef): Bar[] {
  stateRef.current = null;
  return bars.map((bar) => updateHeikinAshi(bar, stateRef));
}

/** Returns the Heikin-Ashi bar for a real bar. A bar that is updated again keeps its open. */
export function updateHeikinAshi({ time, open, high, low, close }: Bar, stateRef: StateRef): Bar {
  const state = stateRef.current;
  const middle = (open + high + low + close) / 4;
  if (state?.time === time) state.close = middle;
  else stateRef.current = { time, open: state ? (state.open + state.close) / 2 : (open + close) / 2, close: middle };
  const start = stateRef.current?.open as number;
  return { time, open: start, high: Math.max(high, start, middle), low: Math.min(low, start, middle), close: middle };
}
