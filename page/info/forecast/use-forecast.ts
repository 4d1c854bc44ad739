import { useEffect, useState } from "react";
import { askForecast, type Forecast } from "./forecast";

interface Shown {
  /** Both absent while the model works on it. */
  forecast?: Forecast;
  /** The key of what is said. */
  failure?: string;
}

/** Asks once for each market that is shown. */
export function useForecast(symbol: string, timeframe: string): Shown & { again(): void } {
  const [attempt, setAttempt] = useState(0);
  const of = `${symbol} ${timeframe} ${attempt}`;
  const [shown, setShown] = useState<Shown & { of?: string }>({});
  useEffect(() => {
    const request = new AbortController();
    void askForecast(symbol, timeframe, request.signal).then((answer) => {
      if (request.signal.aborted) return;
      setShown({ of, ...(typeof answer === "string" ? { failure: answer } : { forecast: answer }) });
    });
    return () => request.abort();
  }, [symbol, timeframe, of]);
  // The forecast of another market must not stand under this one's name.
  return { ...(shown.of === of && shown), again: () => setAttempt(attempt + 1) };
}
