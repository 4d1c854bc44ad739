import type { PriceProcess } from "../market";
import { hashText, Noise } from "../market/noise";
import type { Clock } from "../types";
import { isoTime, type Routes, refuse } from "./routes";
import type { User } from "./users";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const COINS = ["BTC", "ETH", "SOL"];
const FIELDS = ["einsatzUsd", "hebel", "maxTradesTag", "halteMinuten", "schwelleUsd", "minTrades"];

type Settings = Record<string, unknown>;
const FRESH: Settings = {
  automatikAn: false,
  einsatzUsd: 100,
  hebel: 3,
  maxTradesTag: 4,
  halteMinuten: 45,
  schwelleUsd: 1_000_000,
  minTrades: 3,
};

/**
 * The routes for the trades of large public accounts, and for the settings of a feature that would copy such trades.
 */
export function whaleRoutes(market: PriceProcess, clock: Clock): Routes {
  const kept = new Map<User, Settings>();
  const settingsOf = (user: User) => ({ ...(kept.get(user) ?? FRESH), ausfuehrungBereit: false });
  return {
    "GET /api/whale/wale": ({ query }) => {
      const coin = query.get("coin");
      const hours = Number(query.get("stunden") ?? 24);
      if (!(hours > 0)) return refuse(400, "invalid_params");
      return {
        body: whalesOf(
          market,
          clock.now(),
          COINS.filter((name) => !coin || name === coin),
          hours,
        ),
      };
    },
    "GET /api/whale/automatik": ({ user }) => ({ body: settingsOf(user) }),
    "PUT /api/whale/automatik": ({ user, body }) => {
      const isValid = typeof body.automatikAn === "boolean" && FIELDS.every((name) => Number(body[name]) > 0);
      if (!isValid) return refuse(400, "invalid_settings");
      kept.set(user, Object.fromEntries(["automatikAn", ...FIELDS].map((name) => [name, body[name]])));
      return { body: settingsOf(user) };
    },
    "GET /api/whale/backtest": ({ user, query }) => ({
      body: backtest(market, clock.now(), settingsOf(user), Number(query.get("tage"))),
    }),
  };
}

interface Trade {
  at: number;
  coin: string;
  seite: string;
  adresse: string;
  preis: number;
  usd: number;
}

/** Returns the trades of a period. The same period always has the same trades. */
function tradesOf(market: PriceProcess, coin: string, from: number, to: number): Trade[] {
  const noise = new Noise(hashText(`${coin} whales`, market.seed));
  const trades: Trade[] = [];
  for (let at = Math.ceil(from / (7 * MINUTE)) * 7 * MINUTE; at <= to; at += 7 * MINUTE) {
    if (noise.at(92, at / MINUTE).uniform() > 0.12) continue;
    trades.push({
      at,
      coin,
      seite: noise.uniform() < 0.5 ? "kauf" : "verkauf",
      adresse: walletOf(Math.floor(noise.uniform() * 12)),
      preis: market.quote(`${coin}USD`, at)?.last ?? 0,
      usd: Math.round(10 ** (5.2 + 1.6 * noise.uniform())),
    });
  }
  return trades;
}

const walletOf = (number: number) =>
  `0x${[1, 2, 3, 4, 5].map((part) => hashText(`wallet ${number}`, part).toString(16).padStart(8, "0")).join("")}`;

/** Returns all groups of three consecutive trades that have the same coin and side. */
function clustersOf(trades: readonly Trade[]) {
  return trades.flatMap((last, at) => {
    const group = trades.slice(at - 2, at + 1);
    if (at < 2 || group.some(({ coin, seite }) => coin !== last.coin || seite !== last.seite)) return [];
    return {
      coin: last.coin,
      seite: last.seite,
      usd: group.reduce((sum, { usd }) => sum + usd, 0),
      anzahl: group.length,
      von: isoTime(group[0]?.at ?? last.at),
      bis: isoTime(last.at),
      adressen: [...new Set(group.map(({ adresse }) => adresse))],
    };
  });
}

function whalesOf(market: PriceProcess, now: number, coins: readonly string[], hours: number) {
  const trades = coins.flatMap((coin) => tradesOf(market, coin, now - hours * 60 * MINUTE, now));
  const largest = trades.toSorted((a, b) => b.usd - a.usd);
  return {
    sammlung: { laeuft: true, letzterTrade: isoTime(now - MINUTE), tradesGesamt: 184_220 },
    ballungen: clustersOf(trades).toSorted((a, b) => b.usd - a.usd),
    positionen: largest.slice(0, 6).map(({ at, coin, seite, adresse, preis, usd }) => {
      const moved = (market.quote(`${coin}USD`)?.last ?? preis) / preis - 1;
      return {
        adresse,
        coin,
        richtung: seite === "kauf" ? "long" : "short",
        hebel: 5 + (at % 15),
        wertUsd: usd * 3,
        einstieg: preis,
        offenerGv: Math.round(usd * 3 * (seite === "kauf" ? moved : -moved)),
        standVon: isoTime(now - 5 * MINUTE),
      };
    }),
    trades: largest.slice(0, 100).map(({ at, ...trade }) => ({ zeit: isoTime(at), ...trade })),
  };
}

function backtest(market: PriceProcess, now: number, settings: Settings, days: number) {
  const [stake, leverage, minutes] = ["einsatzUsd", "hebel", "halteMinuten"].map((name) => Number(settings[name]));
  const size = (stake ?? 0) * (leverage ?? 0);
  const signals = clustersOf(COINS.flatMap((coin) => tradesOf(market, coin, now - days * DAY, now - DAY))).slice(
    0,
    200,
  );
  const trades = signals.map(({ coin, seite, bis, anzahl, usd }) => {
    const from = Date.parse(bis);
    const priceAt = (at: number) => market.quote(`${coin}USD`, at)?.last ?? 1;
    const moved = priceAt(from + (minutes ?? 0) * MINUTE) / priceAt(from) - 1;
    const won = Number((size * ((seite === "kauf" ? moved : -moved) - 0.0012)).toFixed(2));
    return {
      signalZeit: bis,
      coin,
      richtung: seite === "kauf" ? "long" : "short",
      ballungTrades: anzahl,
      ballungUsd: usd,
      gvUsd: won,
      gvProzent: Number(((100 * won) / (stake || 1)).toFixed(2)),
    };
  });
  return {
    ...Object.fromEntries(FIELDS.map((name) => [name, settings[name]])),
    tage: days,
    summeGvUsd: Number(trades.reduce((sum, { gvUsd }) => sum + gvUsd, 0).toFixed(2)),
    liquidiert: 0,
    gewinner: trades.filter(({ gvUsd }) => gvUsd > 0).length,
    verlierer: trades.filter(({ gvUsd }) => gvUsd < 0).length,
    unentschieden: trades.filter(({ gvUsd }) => gvUsd === 0).length,
    verworfen: 0,
    wegenTageslimit: 0,
    nichtAnalysiert: 0,
    gebuehrenUsd: Number((trades.length * size * 0.0012).toFixed(2)),
    trades,
  };
}
