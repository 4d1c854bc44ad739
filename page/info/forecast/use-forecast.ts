import { useState } from "react";
import { useTold } from "../../state/use-answer";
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
  const shown = useTold<Shown>(`${symbol} ${timeframe} ${attempt}`, {}, (tell) => {
    const request = new AbortController();
    void askForecast(symbol, timeframe, request.signal).then((answer) =>
      tell(typeof answer === "string" ? { failure: answer } : { forecast: answer }),
    );
    return () => request.abort();
  });
  return { ...shown, again: () => setAttempt(attempt + 1) };
}
