import { uploadServerHistory } from "../../state/accounts/history-upload";
import { accountKey } from "../../state/accounts/identity";
import { loadHistoryPaged } from "../../state/prices/bar-history";
import { barsCacheKey, getCachedBars } from "../../state/prices/bars-cache";
import { cutAtLastGap } from "../../state/prices/candles";
import { timeframeSeconds } from "../../state/prices/timeframes";
import { atOnce } from "../../state/turns";
import type { Candle } from "../../state/types";
import { worldTime } from "../../state/when";
import { backOffMs } from "./candle-recovery";
import { clearBars, ownBars, type PanelAccess, rememberBars, showBars } from "./chart-bars";
import type { ChartHistory } from "./chart-history";

/** Fewer bars than this are neither shown from the cache nor uploaded to the server. */
const MIN_CHART_BARS = 100;

/**
 * Shows the account's newest bars. Until these have loaded, shows bars from the cache. If no bars can be loaded, keeps
 * trying until the returned function is called.
 */
export function loadBrokerCandles(panel: PanelAccess, history: ChartHistory, connectionId: string): () => void {
  const { symbol: chartSymbol, brokerSymbol, timeframe, setDataSource, needs } = panel.options();
  const symbol = brokerSymbol || chartSymbol;
  const count = needs.firstCount;
  const onePage = { firstPage: count, maxTotal: count };
  let shown = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const show = (bars: Candle[], fit = true) => {
    shown = showBars(panel, bars, { fit }) || shown;
  };

  setDataSource("broker");
  const remembered = getCachedBars(barsCacheKey(accountKey(connectionId), symbol, timeframe)) ?? [];
  const cached = cutAtLastGap(remembered, timeframe).slice(-count);
  if (cached.length >= MIN_CHART_BARS) show(ownBars(cached));

  const load = async (attempt: number) => {
    let received = 0;
    const takePage = (page: Candle[], { rawTotal }: { rawTotal: number }) => {
      received = rawTotal;
      // After the first attempt, keep the visible range, because the user may already be looking at some bars.
      if (!isStale(page, timeframe)) show(page, attempt === 1 || !shown);
    };
    const isLeft = () => !panel.isCurrent();
    const bars = await atOnce(loadHistoryPaged(connectionId, symbol, timeframe, takePage, isLeft, onePage));
    if (!panel.isCurrent()) return;
    const newest = bars.at(-1);
    if (!newest) {
      // The MetaTrader terminal may still be loading the symbol's history, so try again later.
      if (!shown && attempt === 1) clearBars(panel.options());
      timer = setTimeout(load, backOffMs(attempt), attempt + 1);
      return;
    }
    history.source = { kind: "broker", connectionId, symbol };
    history.cursor = { consumed: Math.max(received, bars.length), newestTime: newest.time };
    const binding = panel.options().brokerBinding;
    if (bars.length >= MIN_CHART_BARS && binding)
      uploadServerHistory(connectionId, binding.broker, binding.platform, symbol, timeframe, bars);
    if (!shown) show(bars);
    if (!isStale(bars, timeframe)) rememberBars(connectionId, symbol, timeframe, bars);
  };
  void load(1);
  return () => clearTimeout(timer);
}

function isStale(bars: readonly Candle[], timeframe: string): boolean {
  const newest = bars.at(-1);
  return !newest || worldTime() / 1000 - newest.time > Math.max(3 * timeframeSeconds(timeframe), 900);
}
