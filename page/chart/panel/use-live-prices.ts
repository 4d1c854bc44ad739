import { useCallback, useEffect, useReducer, useRef, useState } from "react";
import { hasBitgetTicker } from "../../feeds/catalogue";
import { steadyNow } from "../../state/when";
import type { StreamStatus } from "../contract";
import { followBitgetPrices } from "../live/bitget-prices";
import { followBrokerPrices } from "../live/broker-prices";
import { LiveBars, type LivePanel } from "../live/live-bars";
import type { PanelRefs } from "./panel-refs";
import type { PanelSource } from "./use-panel-source";

const CHECK_MS = 5000;
const STALE_AFTER_MS = 20_000;
const RECONNECT_MS = 30_000;

interface LiveInputs extends PanelSource {
  panelId: string;
  symbol: string;
  timeframe: string;
  chartVersion: number;
  hasRealCandles: boolean;
  marginBars: number;
  autoScroll: boolean;
  requestRecovery: () => void;
  barsChanged: () => void;
}

/** Updates the newest candle with live prices. Returns the state of the price stream. */
export function useLivePrices(refs: PanelRefs, inputs: LiveInputs): StreamStatus {
  const [status, setStatus] = useState<StreamStatus>("opening");
  const [run, reconnect] = useReducer((count: number) => count + 1, 0);
  const latest = useRef(inputs);
  latest.current = inputs;
  const [live] = useState(() => new LiveBars(livePanel(refs, latest, setStatus)));
  refs.liveBarsRef.current = live;

  const { panelId, symbol, timeframe, source, hasBroker, brokerConnId, isElsewhere } = inputs;
  const { cryptoBound, cryptoSupported, dataIdentity, chartVersion, hasRealCandles, requestRecovery } = inputs;
  const { viewSymbol, marketFallbackBlocked } = source;
  const { marketType } = inputs.market;

  const follow = useCallback((): (() => void) | undefined => {
    if (!hasBroker || marketFallbackBlocked) return;
    if (brokerConnId)
      return followBrokerPrices(
        { connectionId: brokerConnId, symbol: viewSymbol, timeframe, panelId, isElsewhere },
        live,
      );
    if (!cryptoBound || !cryptoSupported || !marketType || !hasBitgetTicker(symbol)) return;
    return followBitgetPrices(
      {
        symbol,
        marketType,
        timeframe,
        isCurrent: () => latest.current.dataIdentity === dataIdentity,
        setLastTickMs: (ms) => {
          refs.bitgetLastTickMsRef.current = ms;
        },
        requestRecovery,
      },
      live,
    );
  }, [
    refs,
    live,
    panelId,
    symbol,
    viewSymbol,
    timeframe,
    hasBroker,
    brokerConnId,
    isElsewhere,
    cryptoBound,
    cryptoSupported,
    marketFallbackBlocked,
    marketType,
    dataIdentity,
    requestRecovery,
  ]);

  useEffect(() => {
    if (!refs.seriesRef.current) return;
    live.start();
    return follow();
  }, [refs, live, follow, run]);

  // A chart behind another tab isn't drawn. It gets a new size when its tab is opened, so draw the missed prices then.
  useEffect(
    () =>
      chartVersion > 0 ? refs.priceChartRef.current?.onResize(() => queueMicrotask(() => live.draw())) : undefined,
    [refs, live, chartVersion],
  );

  // New bars move the view only by their own number, so a chart that was scrolled back would stay in the past.
  const { autoScroll } = inputs;
  useEffect(() => {
    if (autoScroll) refs.priceChartRef.current?.showNewest();
  }, [refs, autoScroll]);

  useEffect(() => {
    if (!hasRealCandles) return;
    const check = () => {
      live.onCheck?.();
      const age = steadyNow() - live.lastPriceAt;
      setStatus((last) =>
        last === "dead" ? last : age > STALE_AFTER_MS ? "stale" : live.hasPrice ? "live" : "opening",
      );
    };
    const timer = setInterval(check, CHECK_MS);
    return () => clearInterval(timer);
  }, [live, hasRealCandles]);

  useEffect(() => {
    if (status !== "dead") return;
    const timer = setInterval(reconnect, RECONNECT_MS);
    return () => clearInterval(timer);
  }, [status]);

  useEffect(() => {
    window.addEventListener("online", reconnect);
    return () => window.removeEventListener("online", reconnect);
  }, []);
  return status;
}

function livePanel(refs: PanelRefs, latest: { current: LiveInputs }, setStatus: LivePanel["setStatus"]): LivePanel {
  return {
    bars: () => refs.barsRef.current,
    chart: () => refs.priceChartRef.current,
    marginBars: () => latest.current.marginBars,
    autoScroll: () => latest.current.autoScroll,
    lastInputMs: () => refs.lastInputMsRef.current,
    meansSinceRef: refs.meansSinceRef,
    setStatus,
    barsChanged: () => latest.current.barsChanged(),
    priceChanged: () => refs.prices.changed(),
  };
}
