import { useState } from "react";
import { useSymbolCandles } from "../../chart/symbol-candles";
import { useTold } from "../../state/use-answer";
import { askForecast, type Forecast } from "./forecast";

interface Shown {
  /** Both absent while the model works on it. */
  forecast?: Forecast;
  /** The key of what is said. */
  failure?: string;
}

/** Asks once for each market that is shown. */
export function useForecast(panelId: string, symbol: string, timeframe: string): Shown & { again(): void } {
  const loadCandles = useSymbolCandles(panelId, symbol);
  const [attempt, setAttempt] = useState(0);
  const shown = useTold<Shown>(
    `${symbol} ${timeframe} ${attempt}`,
    {},
    (tell) => {
      if (!loadCandles) return;
      const request = new AbortController();
      void askForecast(symbol, timeframe, loadCandles, request.signal).then((answer) =>
        tell(typeof answer === "string" ? { failure: answer } : { forecast: answer }),
      );
      return () => request.abort();
    },
    loadCandles,
  );
  return { ...shown, again: () => setAttempt(attempt + 1) };
}
