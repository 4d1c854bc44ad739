import { TERMINALS } from "../../bridge/terminals";
import type { PriceProcess } from "../../market";
import type { Clock } from "../../types";
import { type Call, type Routes, refuse, text } from "../routes";
import { bitcoinCycle } from "./bitcoin-cycle";
import { marketCompass } from "./compass";
import { formationsOf } from "./formations";
import { liquidationZonesOf } from "./liquidation-zones";
import { liquidationsOf } from "./liquidations";
import { marketWeather } from "./market-weather";
import { largePositionsOf } from "./positions";

/** The routes for the market analyses that charts show. */
export function analysisRoutes(market: PriceProcess, clock: Clock): Routes {
  const coinOf = ({ query }: Call, name: string) => {
    const listing = market.listing(`${text(query.get(name))}USD`);
    return listing?.kind === "crypto" ? listing.name : undefined;
  };
  return {
    "GET /api/market/formationen": ({ query }) => {
      const symbol = market.listing(text(query.get("symbol")))?.name;
      const source = text(query.get("source"));
      if (!["bitget", "binance", "terminal"].includes(source)) return refuse(400, "invalid_params");
      return {
        body: { eintraege: symbol ? formationsOf(market, symbol, clockOf(text(query.get("broker")))) : [] },
      };
    },
    "GET /api/public/daten/liquidationen-blasen": (call) => {
      const [step, hours] = ["schritt", "stunden"].map((name) => Number(call.query.get(name)));
      if (!step || !hours) return refuse(400, "invalid_params");
      const symbol = coinOf(call, "symbol");
      return { body: { ok: true, daten: { blasen: symbol ? liquidationsOf(market, symbol, step, hours) : [] } } };
    },
    "GET /api/public/daten/marktkompass": (call) => {
      const symbol = coinOf(call, "symbol");
      return {
        body: symbol
          ? { ok: true, daten: marketCompass(market, symbol, clock.now()) }
          : { ok: false, error: "symbol_unbekannt" },
      };
    },
    "GET /api/public/daten/liquidationszonen": (call) => {
      const [hours, isFine] = [Number(call.query.get("stunden")), call.query.get("fein") === "1"];
      const symbol = coinOf(call, "symbol");
      if (!symbol || ![24, 48, 72, 168].includes(hours)) return { body: { ok: false } };
      return { body: { ok: true, daten: liquidationZonesOf(market, symbol, hours, isFine) } };
    },
    "GET /api/markt-wetter": () => ({ body: marketWeather(market, clock.now()) }),
    "GET /api/public/daten/zyklus": () => ({ body: { ok: true, daten: bitcoinCycle(market, clock.now()) } }),
    "GET /api/market/positionen": (call) => {
      const symbol = coinOf(call, "coin");
      if (!symbol) return { body: { ok: false, error: "COIN_NICHT_VERFUEGBAR" } };
      const minUsd = Number(call.query.get("minUsd") ?? 0);
      return { body: { ok: true, ...largePositionsOf(market, symbol, Number(call.query.get("stunden")), minUsd) } };
    },
  };
}

/**
 * Returns how many hours a broker's clock is ahead of UTC, or "newYorkClose" (see `BrokerClock`). The broker's candles
 * use this clock, so the patterns in these candles must use it, too.
 */
const clockOf = (broker: string) =>
  TERMINALS.find(({ name }) => broker.startsWith(name.toLowerCase().replace(/\W+/g, "-")))?.clock ?? 0;
