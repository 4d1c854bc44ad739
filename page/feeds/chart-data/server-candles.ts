import { isLent } from "../../state/accounts/history-upload";
import { fetchServerHistory } from "../rest/server-history";
import { backOffMs } from "./candle-recovery";
import { ownBars, type PanelAccess, showBars } from "./chart-bars";

/**
 * Shows what the server keeps of an account whose bridge runs on another machine: the bridge here can't read it.
 * Answers how to stop asking.
 */
export function loadServerCandles(panel: PanelAccess): () => void {
  const { symbol, brokerSymbol, timeframe, needs, setDataSource } = panel.options();
  // Whatever it shows, also after a long sleep: nobody has older ones.
  needs.historyStart = Number.POSITIVE_INFINITY;
  let timer: ReturnType<typeof setTimeout> | undefined;
  if (!isLent(timeframe)) return () => {};
  const load = async (attempt: number) => {
    const bars = await fetchServerHistory(brokerSymbol || symbol, timeframe);
    if (!panel.isCurrent()) return;
    if (!showBars(panel, ownBars(bars), { fit: true })) {
      // The terminal over there may yet lend some.
      timer = setTimeout(load, backOffMs(attempt), attempt + 1);
      return;
    }
    setDataSource("server");
  };
  void load(1);
  return () => clearTimeout(timer);
}
