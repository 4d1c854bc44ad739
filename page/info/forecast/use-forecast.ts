import { useState } from "react";
import { useSymbolCandles } from "../../chart/symbol-candles";
import { useTold } from "../../state/use-answer";
import { askForecast, type Forecast, NO_CANDLES } from "./forecast";

interface Shown {
  /** Both absent while the model works on it. */
  forecast?: Forecast;
  /** The key of what is said. */
  failure?: string | undefined;
}

/** Their source may have been slow to answer, or its account late. */
const RETRY_MS = 10_000;

/** Asks the model once for each market that is shown. */
export function useForecast(panelId: string, symbol: string, timeframe: string): Shown & { again(): void } {
  const loadCandles = useSymbolCandles(panelId, symbol);
  const [attempt, setAttempt] = useState(0);
  const shown = useTold<Shown>(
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
