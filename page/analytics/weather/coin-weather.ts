import { isRecord } from "../../../src/page-api/is-record";

/** The server's figures of one coin's last day; null for what it doesn't know. */
export interface CoinWeather {
  coin: string;
  kurs24hPct: number | null;
  /** A share: 0.0001 is 0.01 %. */
  funding: { satz: number | null; ampel: string };
  openInterest: { usd: number | null; aenderung24hPct: number | null };
  liquidationen24h: { longUsd: number | null; shortUsd: number | null };
  halterGewinn: { verfuegbar: boolean; mvrv: number | null; ampel: string };
}

export interface MarketWeather {
  /** When the figures were taken. */
  stand: string;
  coins: readonly CoinWeather[];
}

/** Throws at an answer without coins. A figure that can't be read is one that isn't known. */
export function readMarketWeather(answer: unknown): MarketWeather {
  const coins = isRecord(answer) && Array.isArray(answer.coins) ? answer.coins.filter(isRecord) : [];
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
    kurs24hPct: figureOf(raw.kurs24hPct),
    funding: { satz: figureOf(funding.satz), ampel: textOf(funding.ampel) },
    openInterest: { usd: figureOf(interest.usd), aenderung24hPct: figureOf(interest.aenderung24hPct) },
    liquidationen24h: { longUsd: figureOf(liquidated.longUsd), shortUsd: figureOf(liquidated.shortUsd) },
    halterGewinn: {
      verfuegbar: holders.verfuegbar === true,
      mvrv: figureOf(holders.mvrv),
      ampel: textOf(holders.ampel),
    },
  };
}

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");
const figureOf = (value: unknown): number | null => (Number.isFinite(value) ? (value as number) : null);
