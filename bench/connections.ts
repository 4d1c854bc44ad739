import { bridgeDataConnections, mergeConnectionLists } from "../page/state/accounts/connections-merge";
import { computePriceFreshness } from "../page/state/price-freshness/price-freshness";
import type { Row } from "./row";

const ACCOUNTS = 10;
const SYMBOLS = 300;
/** The number of charts and lists that show whether their prices are current. */
const BADGES = 30;
const ROUNDS = 50;

export const row: Row = {
  name: "Accounts and price checks of a poll",
  unit: "ms",
  against: "parsing the answer",
  async measure() {
    const body = JSON.stringify(bridgeData());
    let value = Number.POSITIVE_INFINITY;
    let baseline = Number.POSITIVE_INFINITY;
    for (let round = 0; round < ROUNDS; round++) {
      const begin = performance.now();
      const data = JSON.parse(body);
      const parsed = performance.now();
      judge(data);
      value = Math.min(value, performance.now() - parsed);
      baseline = Math.min(baseline, parsed - begin);
    }
    return { value, baseline };
  },
};

function judge(data: ReturnType<typeof bridgeData>): void {
  const outcome = bridgeDataConnections(data);
  const server = outcome.art === "erfolg" ? outcome.connections : [];
  const local = server.slice(0, ACCOUNTS / 2).map((connection) => ({ ...connection, local: true }));
  const merged = mergeConnectionLists(local, server);
  const snapshot = { data, updatedAt: Date.now(), errorStreak: 0 };
  for (let badge = 0; badge < BADGES; badge++) {
    const connection = merged[badge % merged.length];
    const { zustand, grund } = computePriceFreshness(snapshot, connection?.id ?? "", `S${badge}`);
    if (zustand !== "frisch") throw new Error(`the prices should be fresh: ${grund}`);
  }
}

function bridgeData() {
  const now = new Date().toISOString();
  const entry = { klasse: "terminal", zustand: "frisch", markt: "offen", alterS: 1 };
  const kursfrischeServer = {
    version: 1,
    quelle: "bridge:frische",
    zustand: "frisch",
    alterS: 1,
    berechnetAt: now,
    rosterAt: now,
    grund: null,
    symbole: Array.from({ length: SYMBOLS }, (_, at) => ({ symbol: `S${at}`, ...entry })),
  };
  const connections = Array.from({ length: ACCOUNTS }, (_, at) => ({
    connectionId: `c${at}`,
    platform: "mt5",
    accountLabel: `Account ${at}`,
    status: "connected",
    kursfrischeServer,
  }));
  return { connected: true, connections };
}
