import { isRecord } from "../../../../src/page-api/is-record";

/** A candle of one hour. `t` is its start, in seconds. */
export interface ZoneCandle {
  t: number;
  o: number;
  h: number;
  l: number;
  c: number;
}

/**
 * The server's estimate of how many dollars of open positions would be liquidated at each price: `zellen` as of each
 * past hour, and `aktiv` as of now. Each entry covers the prices from `p` to `p + stufe`.
 */
export interface LiquidationZonesData {
  symbol: string;
  /** The current price. */
  kurs: number;
  /** The height of a cell, as a price difference. */
  stufe: number;
  oiUsd: { gesamt: number };
  kerzen: readonly ZoneCandle[];
  zellen: readonly { t: number; p: number; usd: number }[];
  aktiv: readonly { p: number; longUsd: number; shortUsd: number }[];
  /**
   * The zones with the most estimated liquidations above the price (`ueber`) and below it (`unter`), the largest first.
   */
  cluster: Readonly<Record<"ueber" | "unter", readonly { p: number; usd: number }[]>>;
  /** The price range of the finer estimate around the current price (`isFine`). Null for the normal estimate. */
  nahbereich: { lo: number; hi: number } | null;
}

export const liquidationZonesPath = (coin: string, hours: number, isFine: boolean): string =>
  `/api/public/daten/liquidationszonen?symbol=${encodeURIComponent(coin)}` +
  `&stunden=${isFine ? Math.min(hours, FINE_MOST_HOURS) : hours}${isFine ? "&fein=1" : ""}`;

/** The finer estimate around the current price (`isFine`) covers at most this many hours. */
export const FINE_MOST_HOURS = 48;

/** Parses the server's answer. Throws if the price or the cell height is missing, but leaves out unreadable cells. */
export function readLiquidationZones(answer: unknown): LiquidationZonesData {
  const daten = isRecord(answer) && answer.ok === true ? answer.daten : null;
  if (!isRecord(daten) || !areNumbers(daten, ["kurs", "stufe"]) || !(daten.stufe > 0))
    throw new Error("no liquidation zones in the answer");
  const { oiUsd, cluster, nahbereich } = daten;
  const side = (name: string) => listOf(isRecord(cluster) ? cluster[name] : null, ["p", "usd"]);
  return {
    symbol: typeof daten.symbol === "string" ? daten.symbol : "",
    kurs: daten.kurs,
    stufe: daten.stufe,
    oiUsd: { gesamt: isRecord(oiUsd) && areNumbers(oiUsd, ["gesamt"]) ? oiUsd.gesamt : 0 },
    kerzen: listOf(daten.kerzen, ["t", "o", "h", "l", "c"]),
    zellen: listOf(daten.zellen, ["t", "p", "usd"]),
    aktiv: listOf(daten.aktiv, ["p", "longUsd", "shortUsd"]),
    cluster: { ueber: side("ueber"), unter: side("unter") },
    nahbereich: isRecord(nahbereich) && areNumbers(nahbereich, ["lo", "hi"]) ? nahbereich : null,
  };
}

function listOf<F extends string>(value: unknown, fields: readonly F[]): Record<F, number>[] {
  const records = Array.isArray(value) ? value : [];
  return records.filter((record) => isRecord(record) && areNumbers(record, fields));
}

const areNumbers = <F extends string>(
  record: Record<string, unknown>,
  fields: readonly F[],
): record is Record<string, unknown> & Record<F, number> => fields.every((field) => Number.isFinite(record[field]));
