import { INDICATOR_COLOURS, INDICATOR_PALETTE } from "../indicator-options";
import type { IndicatorDefinition } from "./definition";
import { choice, flag, number, period, priceSource, slot } from "./parts";

const { gold, blue, red, green, violet, cyan, orange, pink } = INDICATOR_PALETTE;
const colour = INDICATOR_COLOURS;

/** Moving averages differ in their formula only. */
function movingAverage(id: string, label: string, color: string, description: string, min: 1 | 2): IndicatorDefinition {
  const shortName = id.toUpperCase();
  return {
    id,
    label,
    shortName,
    category: "trend",
    description,
    target: "overlay",
    style: "line",
    multipleAllowed: true,
    slots: [slot(id, shortName, color, 2)],
    params: [period([min, 500], 20), priceSource],
  };
}

/** Trend lines over the candles. */
export const PRICE_OVERLAYS: readonly IndicatorDefinition[] = [
  movingAverage("sma", "Simple Moving Average", blue, "Einfacher gleitender Durchschnitt der letzten n Perioden.", 1),
  movingAverage(
    "ema",
    "Exponential Moving Average",
    gold,
    "Gleitender Durchschnitt mit hoeherer Gewichtung neuer Kerzen.",
    1,
  ),
  {
    id: "bb",
    label: "Bollinger Bands",
    shortName: "BB",
    category: "trend",
    description: "Mittellinie (SMA) plus +/- N Standardabweichungen.",
    target: "overlay",
    style: "multiline",
    slots: [
      slot("upper", "Upper", colour.bbBand),
      slot("middle", "Middle", colour.bbBasis),
      slot("lower", "Lower", colour.bbLower),
    ],
    params: [period([2, 200], 20), number("mult", "Std-Abw", [0.5, 5], 0.1, 2), priceSource],
    fuellungen: [{ oben: "upper", unten: "lower", farbe: "rgba(33,150,243,0.05)" }],
  },
  {
    id: "donchian",
    label: "Donchian Channel",
    shortName: "DC",
    category: "trend",
    description: "Hoechstes Hoch und tiefstes Tief der letzten n Perioden.",
    target: "overlay",
    style: "multiline",
    slots: [slot("upper", "Upper", green), slot("middle", "Middle", violet), slot("lower", "Lower", red)],
    params: [period([2, 200], 20)],
  },
  {
    id: "keltner",
    label: "Keltner Channel",
    shortName: "KC",
    category: "trend",
    description: "EMA mit Bands +/- N*ATR.",
    target: "overlay",
    style: "multiline",
    slots: [slot("upper", "Upper", orange), slot("middle", "Middle", gold), slot("lower", "Lower", orange)],
    params: [
      number("period", "EMA-Periode", [2, 200], 1, 20),
      number("atrPeriod", "ATR-Periode", [2, 100], 1, 10),
      number("mult", "ATR-Mult", [0.5, 5], 0.1, 2),
    ],
  },
  {
    id: "ichimoku",
    label: "Ichimoku Cloud",
    shortName: "ICH",
    category: "trend",
    description: "Tenkan, Kijun, Cloud (Senkou A/B), Chikou — Multi-Linien-System.",
    target: "overlay",
    style: "cloud",
    slots: [
      slot("tenkan", "Tenkan", colour.ichTenkan),
      slot("kijun", "Kijun", colour.ichKijun),
      slot("senkouA", "Senkou A", colour.ichA),
      slot("senkouB", "Senkou B", colour.ichB),
      slot("chikou", "Chikou", colour.ichChikou),
    ],
    params: [
      number("tenkanPeriod", "Tenkan", [2, 100], 1, 9),
      number("kijunPeriod", "Kijun", [2, 200], 1, 26),
      number("senkouBPeriod", "Senkou B", [2, 300], 1, 52),
      number("displacement", "Verschiebung", [1, 200], 1, 26),
    ],
    fuellungen: [
      { oben: "senkouA", unten: "senkouB", farbe: "rgba(67,160,71,0.1)", farbeUmgekehrt: "rgba(244,67,54,0.1)" },
    ],
  },
  {
    id: "psar",
    label: "Parabolic SAR",
    shortName: "PSAR",
    category: "trend",
    description: "Trailing-Stop-Punkte mit beschleunigendem Faktor.",
    target: "overlay",
    style: "dots",
    slots: [slot("sar", "SAR", colour.sar, 2)],
    params: [
      number("accelStart", "Start", [0.01, 0.5], 0.01, 0.02),
      number("accelStep", "Step", [0.01, 0.5], 0.01, 0.02),
      number("accelMax", "Max", [0.05, 1], 0.05, 0.2),
    ],
  },
  {
    id: "supertrend",
    label: "SuperTrend",
    shortName: "ST",
    category: "trend",
    description: "ATR-basierter Trend-Indikator: gruen unter dem Preis (Aufwaertstrend), rot darueber.",
    target: "overlay",
    style: "line",
    slots: [
      slot("up", "Aufwaerts", colour.stUp),
      slot("down", "Abwaerts", colour.stDown),
      // Never seen: the fills need it as their other edge.
      { ...slot("mitte", "Kerzenmitte", "rgba(0,0,0,0)"), colorable: false },
    ],
    params: [number("period", "ATR-Periode", [2, 100], 1, 10), number("mult", "Multiplikator", [0.5, 10], 0.1, 3)],
    fuellungen: [
      { oben: "up", unten: "mitte", farbe: "rgba(76,175,80,0.1)" },
      { oben: "down", unten: "mitte", farbe: "rgba(255,82,82,0.1)" },
    ],
  },
  movingAverage(
    "wma",
    "Weighted Moving Average",
    cyan,
    "Gewichteter Durchschnitt — neuere Kerzen zaehlen linear staerker.",
    1,
  ),
  movingAverage("hma", "Hull Moving Average", pink, "Sehr reaktionsschneller, geglaetteter MA (Hull-Formel).", 2),
  movingAverage("dema", "Double EMA", green, "Doppelte EMA — reduziert die typische EMA-Verzoegerung.", 2),
  movingAverage("tema", "Triple EMA", orange, "Dreifache EMA — noch geringere Verzoegerung als DEMA.", 2),
  {
    id: "pivots",
    label: "Pivot Points",
    shortName: "PP",
    category: "trend",
    description:
      "P, R1 bis R3 und S1 bis S3 aus Hoch, Tief und Schluss der Vorperiode (Tag, Woche, Monat oder Jahr, wie in Charts ueblich).",
    target: "overlay",
    style: "multiline",
    slots: [
      slot("p", "Pivot", colour.pivot),
      ...["R1", "R2", "R3", "S1", "S2", "S3"].map((name) => slot(name.toLowerCase(), name, colour.pivot)),
      ...["M0", "M1", "M2", "M3", "M4", "M5"].map((name) => slot(name.toLowerCase(), name, colour.pivotM)),
    ],
    params: [
      choice("method", "Methode", [
        { value: "classic", label: "Klassisch" },
        { value: "fibonacci", label: "Fibonacci" },
      ]),
      choice("zeitraum", "Zeitraum", [
        { value: "auto", label: "Auto (uebliche Chart-Konvention)" },
        { value: "tag", label: "Tag" },
        { value: "woche", label: "Woche" },
        { value: "monat", label: "Monat" },
        { value: "jahr", label: "Jahr" },
      ]),
      number("anzahl", "Perioden zurueck", [1, 200], 1, 15),
      ...["P", "R1", "R2", "R3", "S1", "S2", "S3"].map((name) =>
        flag(`zeige_${name.toLowerCase()}`, `${name} anzeigen`, true),
      ),
      ...["S3|S2", "S2|S1", "S1|P", "P|R1", "R1|R2", "R2|R3"].map((between, at) =>
        flag(`zeige_m${at}`, `M${at} anzeigen (${between})`),
      ),
    ],
    beschriftet: true,
    ohneSkala: true,
  },
];
