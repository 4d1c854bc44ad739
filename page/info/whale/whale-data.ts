import { isRecord } from "../../../src/page-api/is-record";
import { finiteOrNull, textOrNull } from "../../state/numbers";
import { apiClient } from "../../state/server/api-client";

/** What the server knows about large traders. Times are strings in the server's format. */
export interface WhaleFeed {
  sammlung: { laeuft: boolean; letzterTrade: string | null; tradesGesamt: number | null };
  ballungen: WhaleCluster[];
  positionen: WhalePosition[];
  trades: WhaleTrade[];
}

/** Several large purchases, or several large sales, within a short time. */
export interface WhaleCluster {
  coin: string;
  seite: string;
  usd: number;
  anzahl: number;
  von: string;
  bis: string;
  /** How many traders made these purchases or sales. */
  adressen: number;
}

export interface WhalePosition {
  adresse: string;
  coin: string;
  richtung: string;
  hebel: number | null;
  wertUsd: number | null;
  einstieg: number | null;
  offenerGv: number | null;
  standVon: string | null;
}

export interface WhaleTrade {
  zeit: string;
  coin: string;
  seite: string;
  adresse: string;
  preis: number | null;
  usd: number;
}

/** Loads what large traders did in the last 24 hours, in one coin or in all coins. */
export async function fetchWhaleFeed(coin?: string): Promise<WhaleFeed> {
  const query = new URLSearchParams({ ...(coin && { coin }), stunden: "24" });
  return readWhaleFeed(await apiClient.get(`/api/whale/wale?${query}`));
}

/** Throws if one of the lists is missing. Clusters and trades without an amount are left out. */
export function readWhaleFeed(answer: unknown): WhaleFeed {
  const { sammlung, ballungen, positionen, trades } = isRecord(answer) ? answer : {};
  if (!Array.isArray(ballungen) || !Array.isArray(positionen) || !Array.isArray(trades))
    throw new Error("no whale data");
  const collection = isRecord(sammlung) ? sammlung : {};
  return {
    sammlung: {
      laeuft: collection.laeuft === true,
      letzterTrade: textOrNull(collection.letzterTrade) || null,
      tradesGesamt: finiteOrNull(collection.tradesGesamt),
    },
    ballungen: ballungen.filter(isRecord).flatMap((cluster) => {
      const usd = finiteOrNull(cluster.usd);
      if (usd === null) return [];
      return {
        ...texts(cluster, "coin", "seite", "von", "bis"),
        usd,
        anzahl: finiteOrNull(cluster.anzahl) ?? 0,
        adressen: Array.isArray(cluster.adressen) ? cluster.adressen.length : 0,
      };
    }),
    positionen: positionen.filter(isRecord).map((position) => ({
      ...texts(position, "adresse", "coin", "richtung"),
      hebel: finiteOrNull(position.hebel),
      wertUsd: finiteOrNull(position.wertUsd),
      einstieg: finiteOrNull(position.einstieg),
      offenerGv: finiteOrNull(position.offenerGv),
      standVon: textOrNull(position.standVon),
    })),
    trades: trades.filter(isRecord).flatMap((trade) => {
      const usd = finiteOrNull(trade.usd);
      if (usd === null) return [];
      return { ...texts(trade, "zeit", "coin", "seite", "adresse"), preis: finiteOrNull(trade.preis), usd };
    }),
  };
}

const texts = <Name extends string>(record: Record<string, unknown>, ...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, textOrNull(record[name]) ?? ""])) as Record<Name, string>;
