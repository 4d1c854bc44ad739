import type { PriceProcess } from "../../market";
import { tradesBetween } from "../../market/tape";
import { isoTime } from "../routes";

const MINUTE = 60_000;

/**
 * Returns the key figures of a coin: its price change in the last day, how far the price is below the day's high, and
 * the buyers' share of the volume in the last ten minutes.
 */
export function marketCompass(market: PriceProcess, symbol: string, now: number) {
  const hours = market.bars(symbol, "H1", 25);
  const [first, last] = [hours[0], hours.at(-1)];
  const change = first && last ? (last[4] / first[4] - 1) * 100 : 0;
  const highest = Math.max(...hours.map(([, , high]) => high));
  const below = last ? (last[4] / highest - 1) * 100 : 0;
  const trades = tradesBetween(market, symbol, now - 10 * MINUTE, now);
  const volume = (side?: string) =>
    trades.reduce((sum, trade) => sum + (!side || trade.side === side ? trade.size : 0), 0);
  const buyers = (volume("buy") / (volume() || 1)) * 100;
  return {
    standIso: isoTime(now),
    zeilen: [
      {
        schluessel: "kurs24h",
        richtung: change > 0.2 ? "auf" : change < -0.2 ? "ab" : "neutral",
        titel: { de: "Kurs 24 h", en: "Price 24 h" },
        wert: percent(change),
        text: {
          de: "So weit hat sich der Kurs in den letzten 24 Stunden bewegt.",
          en: "How far the price has moved over the last 24 hours.",
        },
      },
      {
        schluessel: "abstandHoch",
        richtung: below > -0.5 ? "auf" : "neutral",
        titel: { de: "Abstand zum Tageshoch", en: "Below the day's high" },
        wert: percent(below),
        text: {
          de: "Nahe am Hoch sind die Käufer noch nicht müde.",
          en: "Close to the high, buyers have not tired yet.",
        },
      },
      {
        schluessel: "taker",
        richtung: buyers > 52 ? "auf" : buyers < 48 ? "ab" : "neutral",
        titel: { de: "Käuferanteil 10 min", en: "Buyers' share 10 min" },
        wert: `${buyers.toFixed(0)} %`,
        text: {
          de: "Anteil des Volumens, bei dem die Käufer den Preis bezahlten, der verlangt wurde.",
          en: "Share of the volume in which buyers paid what was asked.",
        },
      },
      {
        schluessel: "funding",
        richtung: "offen",
        titel: { de: "Funding", en: "Funding" },
        wert: "—",
        text: { de: "Der nächste Satz steht noch nicht fest.", en: "The next rate isn't known yet." },
      },
    ],
    hinweise: [
      {
        de: "Ein einzelner Wert entscheidet nichts; mehrere in derselben Richtung wiegen mehr.",
        en: "No single value decides; several in the same direction weigh more.",
      },
    ],
  };
}

const percent = (value: number) => `${value > 0 ? "+" : ""}${value.toFixed(2)} %`;
