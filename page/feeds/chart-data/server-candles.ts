import { isUploaded } from "../../state/accounts/history-upload";
import { cutAtLastGap } from "../../state/prices/candles";
import { fetchServerHistory } from "../rest/server-history";
import { backOffMs } from "./candle-recovery";
import { ownBars, type PanelAccess, showBars } from "./chart-bars";

/**
 * Shows the bars that the server has stored for an account on another computer, because the bridge on this computer
 * can't read them. If the server sends no bars, requests them again later. Returns a function that ends these requests.
 * Once the chart has bars, `followBrokerPrices` requests the newer ones.
 */
export function loadServerCandles(panel: PanelAccess): () => void {
  const { symbol, brokerSymbol, timeframe, needs, setDataSource } = panel.options();
  // Treat the history as complete, because no source has older bars than the server.
  needs.historyStart = Number.POSITIVE_INFINITY;
  let timer: ReturnType<typeof setTimeout> | undefined;
  if (!isUploaded(timeframe)) return () => {};
  const load = async (attempt: number) => {
    // The other computer uploads the newest bars whenever it opens a chart, so weeks can be missing between two
    // uploads.
    const bars = cutAtLastGap(await fetchServerHistory(brokerSymbol || symbol, timeframe), timeframe);
    if (!panel.isCurrent()) return;
    if (!showBars(panel, ownBars(bars), { fit: true })) {
      // The terminal on the account's computer may still upload bars, so try again later.
      timer = setTimeout(load, backOffMs(attempt), attempt + 1);
      return;
    }
    setDataSource("server");
  };
  void load(1);
  return () => clearTimeout(timer);
}
