import { useEffect, useRef, useState } from "react";
import { isRecord } from "../../../src/page-api/is-record";
import { answerEntries } from "../../indicators/formations/formation-model";
import { fetchFormationen } from "../../indicators/formations/formations-route";
import { type Poll, startPoll } from "../../state/poll";
import { apiClient } from "../../state/server/api-client";
import { type MarketWeather, readMarketWeather } from "./coin-weather";

const MARKET_WEATHER_REFRESH_MS = 60_000;
const PATTERN_COINS = ["BTC", "ETH", "SOL"];
const PATTERN_TIMEFRAMES: readonly unknown[] = ["H1", "H4"];
const PATTERN_TEXTS = 2;

interface State {
  weather: MarketWeather | null;
  /** The last request failed: the figures are those of before. */
  hasFailed: boolean;
  isLoading: boolean;
  /** What the patterns on the charts say, by coin. */
  patterns: Readonly<Record<string, readonly string[]>>;
}

export function useMarketWeather(): State & { reload(): void } {
  const [state, setState] = useState<State>({ weather: null, hasFailed: false, isLoading: true, patterns: {} });
  const polls = useRef<readonly Poll[]>([]);
  useEffect(() => {
    const change = (next: Partial<State>) => setState((before) => ({ ...before, ...next }));
    const figures = startPoll({
      everyMs: MARKET_WEATHER_REFRESH_MS,
      restsHidden: true,
      ask: async () => {
        change({ isLoading: true });
        return readMarketWeather(await apiClient.get("/api/markt-wetter"));
      },
      take: (weather) => change({ weather, hasFailed: false, isLoading: false }),
      failed: () => change({ hasFailed: true, isLoading: false }),
    });
    // One that fails keeps the texts that it had.
    const patterns = PATTERN_COINS.map((coin) =>
      startPoll({
        everyMs: MARKET_WEATHER_REFRESH_MS,
        restsHidden: true,
        ask: () => fetchFormationen(`${coin}USD`, { source: "bitget" }),
        take: (answer) =>
          setState((before) => ({ ...before, patterns: { ...before.patterns, [coin]: patternTexts(answer) } })),
      }),
    );
    const started = [figures, ...patterns];
    polls.current = started;
    return () => {
      for (const poll of started) poll.end();
    };
  }, []);
  const reload = () => {
    for (const poll of polls.current) poll.askNow();
  };
  return { ...state, reload };
}

export function patternTexts(answer: unknown): string[] {
  const texts = answerEntries(answer)
    .filter(({ tf }) => PATTERN_TIMEFRAMES.includes(tf))
    .flatMap(({ daten }) => (isRecord(daten) && Array.isArray(daten.texteKontext) ? daten.texteKontext : []))
    .filter((text): text is string => typeof text === "string" && text.trim() !== "");
  return [...new Set(texts)].slice(0, PATTERN_TEXTS);
}
