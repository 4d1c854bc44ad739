import { useState } from "react";
import { useSymbolCandles } from "../../chart/symbol-candles";
import { useReports } from "../../state/use-answer";
import { askForecast, type Forecast, NO_CANDLES } from "./forecast";

interface Shown {
  /** Both fields are missing while the request is running. */
  forecast?: Forecast;
  /** The text key of the error message. */
  failure?: string | undefined;
}

/**
 * If too few candles were loaded, they are requested again after this time, because their exchange or account may not
 * be connected yet.
 */
const RETRY_MS = 10_000;

/** Requests a forecast for the symbol and timeframe that the panel shows, and a new one when either of them changes. */
export function useForecast(panelId: string, symbol: string, timeframe: string): Shown & { again(): void } {
  const loadCandles = useSymbolCandles(panelId, symbol);
  const [attempt, setAttempt] = useState(0);
  const shown = useReports<Shown>(
    `${symbol} ${timeframe} ${attempt}`,
    {},
    (tell) => {
      if (!loadCandles) return;
      const request = new AbortController();
      let retry: ReturnType<typeof setTimeout> | undefined;
      const ask = async () => {
        const answer = await askForecast(symbol, timeframe, loadCandles, request.signal);
        if (request.signal.aborted) return;
        tell(typeof answer === "string" ? { failure: answer } : { forecast: answer, failure: undefined });
        if (answer === NO_CANDLES) retry = setTimeout(ask, RETRY_MS);
      };
      void ask();
      return () => {
        clearTimeout(retry);
        request.abort();
      };
    },
    loadCandles,
  );
  return { ...shown, again: () => setAttempt(attempt + 1) };
}
