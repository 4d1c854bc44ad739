import { expect, test } from "vitest";
import { t } from "../../texts";
import { formatShortDateTime } from "../../texts/times";
import type { KiDecision, KiReasons } from "./ki-types";
import { aiWhyFigureRows, aiWhyRuleRows, recentDecisionsForSymbol } from "./why-rows";

const figures = (warum: KiReasons | null, sl: number | null = null) =>
  Object.fromEntries(aiWhyFigureRows(t, warum, { symbol: "XAUUSD", entryPreis: 2000, sl }));

test("without reasons, only the distance of the stop is known", () => {
  expect(figures(null, 1990)).toMatchObject({
    "Gesetzter SL-Abstand": "0.50 %",
    Vertrauen: "—",
    "News-Sperre": "keine",
  });
  expect(figures(null)).not.toHaveProperty("Gesetzter SL-Abstand");
  expect(aiWhyRuleRows(t, null).map(([, value]) => value)).toEqual(Array(5).fill("—"));
});

test("codes are translated, and a text that isn't a time is shown unchanged", () => {
  const kennzahlen = {
    trend: "auf",
    trendD1: "toString",
    sessionOffen: false,
    newsSperreBis: "NFP",
    kurs: 12345.678912,
  };
  expect(figures({ vertrauen: 0, taktArt: "news", kennzahlen })).toMatchObject({
    Vertrauen: "0 %",
    "Trend (D1+H4)": "aufwärts",
    "Trend Tag": "unbekannt",
    Handelssitzung: "geschlossen",
    "News-Sperre": "bis NFP",
    "Kurs bei Entscheidung": "12345.68",
    Takt: "News-Takt (Ist-Zahl + Reaktion)",
  });
  const until = "2026-02-03T04:05:00Z";
  expect(figures({ kennzahlen: { newsSperreBis: until } })["News-Sperre"]).toBe(`bis ${formatShortDateTime(until)}`);
});

test("only the newest decisions about exactly this symbol are returned", () => {
  const about = (symbol: string, slot: number): KiDecision => ({ zeitIso: `${slot}`, eintraege: [{ symbol }] });
  const decisions = [about("BTCUSDT", 0), {}, ...Array.from({ length: 9 }, (_, at) => about("BTCUSD", at + 1))];
  expect(recentDecisionsForSymbol(decisions, "BTCUSD").map(({ zeitIso }) => zeitIso)).toEqual([..."12345678"]);
});
