import type { PriceProcess } from "../../market";
import type { Bar, BrokerClock } from "../../types";

const TIMEFRAMES = ["M5", "M15", "M30", "H1", "H4", "D1"];
/** The number of candles in a pattern. */
const LENGTH = 60;

/** The server sends these texts in German to all users. */
const NAMES: Record<string, string> = {
  keil_steigend: "Der Kurs läuft in einem steigenden Keil.",
  keil_fallend: "Der Kurs läuft in einem fallenden Keil.",
  kanal_steigend: "Der Kurs läuft in einem steigenden Kanal.",
  kanal_fallend: "Der Kurs läuft in einem fallenden Kanal.",
  dreieck_symmetrisch: "Der Kurs läuft in einem Dreieck zusammen.",
};

interface Point {
  zeit: number;
  preis: number;
}

/**
 * Returns the pattern of the newest candles for each timeframe. If the price has left an earlier channel, adds this
 * channel.
 */
export function formationsOf(market: PriceProcess, symbol: string, clock: BrokerClock) {
  return TIMEFRAMES.flatMap((tf) => {
    const bars = market.bars(symbol, tf, 2 * LENGTH + 30, undefined, clock).slice(0, -1);
    if (bars.length < 2 * LENGTH + 20) return [];
    const newest = bars.slice(-LENGTH);
    const before = bars.slice(-LENGTH - 30, -30);
    const formation = patternOf(newest);
    const broken = brokenChannel(tf, before, bars.slice(-30));
    return [
      {
        tf,
        daten: {
          formationen: [{ id: `${tf}-${newest[0]?.[0]}`, ...formation }],
          invalidierte: tf === "H1" ? [{ ...patternOf(bars.slice(0, LENGTH)), reife: "invalidiert" }] : [],
          gebrochene: broken ? [broken] : [],
          texteKontext: [`${tf}: ${NAMES[formation.typ] ?? formation.typ}`],
        },
      },
    ];
  });
}

function patternOf(bars: readonly Bar[]) {
  const [upper, lower] = [boundary(bars, 2, Math.max), boundary(bars, 3, Math.min)];
  const [rise, fall] = [upper, lower].map(({ start, ende }) => ende.preis - start.preis) as [number, number];
  const height = upper.start.preis - lower.start.preis;
  const isNarrowing = upper.ende.preis - lower.ende.preis < 0.6 * height;
  const direction = rise > 0 && fall > 0 ? "steigend" : rise < 0 && fall < 0 ? "fallend" : null;
  const typ = direction ? `${isNarrowing ? "keil" : "kanal"}_${direction}` : "dreieck_symmetrisch";
  const last = bars.at(-1)?.[4] ?? 0;
  const isConfirmed = last > upper.ende.preis || last < lower.ende.preis;
  return {
    typ,
    reife: isConfirmed ? "bestaetigt" : "entstehend",
    ziele: [
      { preis: upper.ende.preis + height / 2, aktiv: last > upper.ende.preis, richtung: "hoch" },
      { preis: lower.ende.preis - height / 2, aktiv: last < lower.ende.preis, richtung: "tief" },
    ],
    obere: { punkte: upper },
    untere: { punkte: lower },
    extra: { skelett: zigzag(upper, lower) },
  };
}

/** Returns a line from the highest or lowest price of the first half to that of the second half. */
function boundary(bars: readonly Bar[], field: 2 | 3, outermost: typeof Math.max): { start: Point; ende: Point } {
  const half = bars.length / 2;
  const point = (part: readonly Bar[]): Point => {
    const preis = outermost(...part.map((bar) => bar[field]));
    return { zeit: part.find((bar) => bar[field] === preis)?.[0] ?? 0, preis };
  };
  return { start: point(bars.slice(0, half)), ende: point(bars.slice(half)) };
}

const zigzag = (upper: { start: Point; ende: Point }, lower: { start: Point; ende: Point }) =>
  [upper.start, lower.start, upper.ende, lower.ende]
    .sort((a, b) => a.zeit - b.zeit)
    .map((point, index) => ({ ...point, label: "ABCD"[index] }));

/**
 * If `bars` form a channel that the price has left in the `later` bars, returns the channel. Otherwise returns null.
 */
function brokenChannel(tf: string, bars: readonly Bar[], later: readonly Bar[]) {
  const { obere, untere, typ } = patternOf(bars);
  const at = later.findIndex(([, , , , close]) => close > obere.punkte.ende.preis || close < untere.punkte.ende.preis);
  const time = later[at]?.[0];
  if (time === undefined || !typ.startsWith("kanal")) return null;
  const past = later.length - at;
  return {
    id: `${tf}-${typ}-${time}`,
    typ,
    seit: bars[0]?.[0],
    bruch: { time, richtung: (later[at]?.[4] ?? 0) > obere.punkte.ende.preis ? "hoch" : "tief", art: "ausbruch" },
    quelle: "gedaechtnis",
    gebrochenSeitKerzen: past,
    sichtbarNochKerzen: 60 - past,
    obere,
    untere,
  };
}
