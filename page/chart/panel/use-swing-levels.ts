import { useEffect } from "react";
import { findSwingLevels } from "../chart-levels";
import { SwingLevelsStore } from "../swing-levels-store";
import type { PanelRefs } from "./panel-refs";

const EVERY_MS = 5000;

/**
 * Stores the symbol's newest swing high and low as soon as its bars are loaded, and updates them every few seconds. The
 * order ticket suggests stops from these levels. If `isWhole` is false, newer candles are missing, and the price may
 * have reached other levels since. So there are no levels then, as on a chart without candles.
 */
export function useSwingLevels(
  { barsRef, dataMetaRef }: PanelRefs,
  panelId: string,
  symbol: string,
  barsTick: number,
  isWhole: boolean,
): void {
  const { setLevels } = SwingLevelsStore.getState();
  useEffect(() => () => setLevels(panelId, null), [setLevels, panelId, symbol, isWhole]);
  useEffect(() => {
    if (barsTick === 0 || !isWhole) return;
    const publish = () => {
      const last = barsRef.current.at(-1);
      if (!last || dataMetaRef.current?.symbol !== symbol) return;
      const levels = findSwingLevels(barsRef.current);
      setLevels(panelId, { ...levels, refPrice: last.close, source: "swing" });
    };
    publish();
    const timer = setInterval(publish, EVERY_MS);
    return () => clearInterval(timer);
  }, [barsRef, dataMetaRef, setLevels, panelId, symbol, barsTick, isWhole]);
}
