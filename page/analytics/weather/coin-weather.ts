import { isRecord, recordsOf } from "../../../src/page-api/is-record";
import { finiteOrNull, textOrNull } from "../../state/numbers";

/** The server's figures about a coin in the last 24 hours. Null means that the server doesn't know the figure. */
export interface CoinWeather {
  coin: string;
  kurs24hPct: number | null;
  /** The funding rate as a fraction: 0.0001 is 0.01 %. */
  funding: { satz: number | null; ampel: string };
  openInterest: { usd: number | null; aenderung24hPct: number | null };
  liquidationen24h: { longUsd: number | null; shortUsd: number | null };
  halterGewinn: { verfuegbar: boolean; mvrv: number | null; ampel: string };
}

export interface MarketWeather {
  /** When the server last updated the figures, as an ISO string. */
  stand: string;
  coins: readonly CoinWeather[];
}

/** Parses the server's answer. Throws if it contains no coins. A figure that can't be read becomes null. */
export function readMarketWeather(answer: unknown): MarketWeather {
  const coins = isRecord(answer) ? recordsOf(answer.coins) : [];
  if (!isRecord(answer) || coins.length === 0) throw new Error("no coins in the answer");
  return { stand: textOf(answer.stand), coins: coins.map(readCoin) };
}

function readCoin(raw: Record<string, unknown>): CoinWeather {
  const part = (name: string): Record<string, unknown> => {
    const value = raw[name];
    return isRecord(value) ? value : {};
  };
  const [funding, interest, liquidated, holders] = [
    part("funding"),
    part("openInterest"),
    part("liquidationen24h"),
    part("halterGewinn"),
  ];
  return {
    coin: textOf(raw.coin),
    kurs24hPct: finiteOrNull(raw.kurs24hPct),
    funding: { satz: finiteOrNull(funding.satz), ampel: textOf(funding.ampel) },
    openInterest: { usd: finiteOrNull(interest.usd), aenderung24hPct: finiteOrNull(interest.aenderung24hPct) },
    liquidationen24h: { longUsd: finiteOrNull(liquidated.longUsd), shortUsd: finiteOrNull(liquidated.shortUsd) },
    halterGewinn: {
      verfuegbar: holders.verfuegbar === true,
      mvrv: finiteOrNull(holders.mvrv),
      ampel: textOf(holders.ampel),
    },
  };
}

const textOf = (value: unknown): string => textOrNull(value) ?? "";
