import type { Lookup } from "../../texts";
import type { Tone } from "../../ui";
import { formatChange, formatPrice, formatUsdShort } from "../../ui/format";
import type { CoinWeather } from "./coin-weather";
import {
  fundingReading,
  liquidationReading,
  mvrvReading,
  openInterestReading,
  type WeatherReading,
} from "./weather-readings";

/** A figure of a coin, such as the funding rate, with everything that the market weather panel shows about it. */
export interface WeatherRow {
  name: string;
  light: Tone;
  reading: WeatherReading;
  value: string;
  /** The text key of the sentence that explains the figure. */
  sentence: string;
}

const LIGHTS: ReadonlyMap<string, Tone> = new Map([
  ["gruen", "up"],
  ["gelb", "warning"],
  ["rot", "down"],
]);
const lightOf = (ampel: string): Tone => LIGHTS.get(ampel) ?? "neutral";

export function weatherRows(coin: CoinWeather, t: Lookup): WeatherRow[] {
  const { kurs24hPct, funding, openInterest, liquidationen24h, halterGewinn } = coin;
  const { longUsd, shortUsd } = liquidationen24h;
  const { aenderung24hPct: change } = openInterest;
  const fundingPct = funding.satz === null ? null : funding.satz * 100;
  const mvrv = halterGewinn.verfuegbar ? halterGewinn.mvrv : null;
  const reading = fundingReading(fundingPct);
  return [
    {
      name: t("mw.funding"),
      light: lightOf(funding.ampel),
      reading,
      value: formatChange(fundingPct, 3),
      sentence: fundingSentence(fundingPct, funding.ampel, reading),
    },
    {
      name: t("mw.openInterest"),
      light: change === null ? "neutral" : "up",
      reading: openInterestReading(change, kurs24hPct),
      value: `${formatUsdShort(openInterest.usd)} · ${formatChange(change, 1)}`,
      sentence: interestSentence(change),
    },
    {
      name: t("mw.liquidationen"),
      light: (longUsd ?? 0) + (shortUsd ?? 0) > 0 ? "up" : "neutral",
      reading: liquidationReading(longUsd, shortUsd),
      value: `L ${formatUsdShort(longUsd)} / S ${formatUsdShort(shortUsd)}`,
      sentence: liquidationSentence(longUsd, shortUsd),
    },
    {
      name: t("mw.halterGewinn"),
      light: lightOf(halterGewinn.ampel),
      reading: mvrvReading(mvrv),
      value: formatPrice(mvrv, 2),
      sentence: halterGewinn.verfuegbar ? holdersSentence(mvrv, halterGewinn.ampel) : "mw.mvrvNichtVerfuegbar",
    },
  ];
}

function fundingSentence(pct: number | null, ampel: string, reading: WeatherReading): string {
  if (pct === null) return "mw.fundingKeineDaten";
  if (ampel === "gruen") return "mw.fundingNeutral";
  if (pct > 0) return reading?.lesart === "baerisch" ? "mw.fundingLongsKontra" : "mw.fundingLongsErhoeht";
  return reading?.lesart === "bullisch" ? "mw.fundingShortsKontra" : "mw.fundingShortsErhoeht";
}

function interestSentence(changePct: number | null): string {
  if (changePct === null) return "mw.oiKeineDaten";
  return changePct > 2 ? "mw.oiSteigt" : changePct < -2 ? "mw.oiFaellt" : "mw.oiSeitwaerts";
}

function liquidationSentence(longs: number | null, shorts: number | null): string {
  // Don't call the market quiet if the figures are missing.
  if (longs === null || shorts === null) return "mw.fundingKeineDaten";
  if (longs + shorts <= 0) return "mw.liqRuhig";
  if (longs > 1.5 * shorts) return "mw.liqLongsGeraeumt";
  return shorts > 1.5 * longs ? "mw.liqShortsGeraeumt" : "mw.liqAusgeglichen";
}

function holdersSentence(mvrv: number | null, ampel: string): string {
  if (mvrv === null) return "mw.fundingKeineDaten";
  if (mvrv <= 1) return mvrv < 1 ? "mw.mvrvImVerlust" : "mw.mvrvAmEinstand";
  if (ampel === "rot") return "mw.mvrvGewinnAberGedrueckt";
  return ampel === "gruen" ? "mw.mvrvBullisch" : "mw.mvrvUebergangNeu";
}
