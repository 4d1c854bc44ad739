import { isRecord } from "../../../src/page-api/is-record";
import { answerEntries } from "../../indicators/formations/formation-model";
import { fetchFormationen } from "../../indicators/formations/formations-route";
import { apiClient } from "../../state/server/api-client";
import { useAnswer } from "../../state/use-answer";
import { readMarketWeather } from "./coin-weather";

const EACH_MINUTE = { everyMs: 60_000, restsHidden: true };
const PATTERN_TIMEFRAMES: readonly unknown[] = ["H1", "H4"];
const PATTERN_TEXTS = 2;

export function useMarketWeather() {
  const { again, ...weather } = useAnswer("", {
    ...EACH_MINUTE,
    ask: async () => readMarketWeather(await apiClient.get("/api/markt-wetter")),
  });
  const patterns = { BTC: usePatterns("BTC"), ETH: usePatterns("ETH"), SOL: usePatterns("SOL") };
  const reload = () => {
    for (const ask of [again, ...Object.values(patterns).map((coin) => coin.again)]) ask();
  };
  return { ...weather, patterns: new Map(Object.entries(patterns)), reload };
}

/** Loads the texts about the chart patterns of a coin. */
const usePatterns = (coin: string) =>
  useAnswer(coin, {
    ...EACH_MINUTE,
    ask: async () => patternTexts(await fetchFormationen(`${coin}USD`, { source: "bitget" })),
  });

export function patternTexts(answer: unknown): string[] {
  const texts = answerEntries(answer)
    .filter(({ tf }) => PATTERN_TIMEFRAMES.includes(tf))
    .flatMap(({ daten }) => (isRecord(daten) && Array.isArray(daten.texteKontext) ? daten.texteKontext : []))
    .filter((text): text is string => typeof text === "string" && text.trim() !== "");
  return [...new Set(texts)].slice(0, PATTERN_TEXTS);
}
