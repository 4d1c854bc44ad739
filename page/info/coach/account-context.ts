import { toCents } from "../../positions/history/deals";
import { isCurrent } from "../../state/accounts/account-figures";
import { accountNewsNow, currentFigures } from "../../state/accounts/account-news";
import { finiteOrNull, positiveOrNull } from "../../state/numbers";
import type { CryptoPosition, CryptoPositionsReply, PositionTpslPlan } from "../../state/server/crypto-types";
import { readCryptoPositions } from "../../trading/crypto/positions/positions-feed";
import { kindOfPlan, liesAbove, matchPositionForPlan, readPositionPlans } from "../../trading/crypto/stops/tpsl-plans";

export interface CoachAccount {
  balance: number | null;
  equity: number | null;
  profit: number | null;
  currency?: "USDT";
}

export interface CoachPosition {
  symbol: string;
  side: "buy" | "sell";
  volume: number;
  entry: number | null;
  sl: number | null;
  tp: number | null;
  profit: number | null;
  /** Whether it has a stop and a target isn't known. */
  stopsUnknown?: boolean;
}

interface AccountContext {
  account?: CoachAccount;
  positions: readonly CoachPosition[];
}

const MAX_SYMBOL_LENGTH = 32;

/** The money of the given MetaTrader account, or of the first one, and the positions of all: those on the symbol first. */
export function metaTraderContext(symbol: string, connectionId: string | null): AccountContext {
  const news = accountNewsNow();
  const ids = [...news.summaries.keys()];
  const figures = currentFigures(news, ids.find((id) => id === connectionId) ?? ids[0] ?? "");
  const base = symbol.toUpperCase().split(".")[0] ?? "";
  const positions = [...news.positions.values()]
    .filter(({ toldAt }) => isCurrent(toldAt, news.now))
    .flatMap(({ rows }) => rows)
    .flatMap((row): CoachPosition[] => {
      const { type, volume } = row;
      if ((type !== "buy" && type !== "sell") || volume === null || row.symbol === null) return [];
      return [
        {
          symbol: row.symbol.slice(0, MAX_SYMBOL_LENGTH),
          side: type,
          volume,
          entry: row.openPrice,
          sl: positiveOrNull(row.sl),
          tp: positiveOrNull(row.tp),
          profit: row.profit,
        },
      ];
    });
  const isOfChart = (position: CoachPosition) => position.symbol.toUpperCase().startsWith(base);
  return {
    ...(figures && { account: { balance: figures.balance, equity: figures.equity, profit: figures.profit } }),
    positions: [...positions.filter(isOfChart), ...positions.filter((position) => !isOfChart(position))],
  };
}

/** Fails when the exchange can't be asked. */
export async function exchangeContext(exchange: string): Promise<AccountContext> {
  const [reply, plans] = await Promise.all([
    readCryptoPositions(exchange),
    readPositionPlans(exchange).catch(() => null),
  ]);
  const open = (reply.futures?.positions ?? []).filter(({ size }) => finiteOrNull(size));
  const exits = plans && exitsOf(open, plans);
  return {
    account: exchangeAccount(reply),
    positions: open.map((position) => {
      const found = exits?.get(position);
      return {
        symbol: position.symbol.slice(0, MAX_SYMBOL_LENGTH),
        side: position.holdSide === "short" ? "sell" : "buy",
        volume: position.size,
        entry: finiteOrNull(position.openPriceAvg),
        sl: found?.sl ?? null,
        tp: found?.tp ?? null,
        profit: finiteOrNull(position.unrealizedPL),
        stopsUnknown: !found,
      };
    }),
  };
}

/** Money that lies free in the futures account belongs to it like the margin of its positions. */
function exchangeAccount({ spot, futures, konto }: CryptoPositionsReply): CoachAccount {
  const sum = (values: readonly unknown[] = []) =>
    values.reduce<number>((all, one) => all + (finiteOrNull(one) ?? 0), 0);
  const inFutures = finiteOrNull(konto?.guthabenUsdt) ?? sum(futures?.positions.map(({ marginSize }) => marginSize));
  const balance = sum(spot?.assets.map(({ valueUsdt }) => valueUsdt)) + inFutures;
  const profit = sum(futures?.positions.map(({ unrealizedPL }) => unrealizedPL));
  return { balance: toCents(balance), equity: toCents(balance + profit), profit: toCents(profit), currency: "USDT" };
}

type Exits = { sl?: number; tp?: number };

/**
 * The stop and the target that each position meets first. A position is missing where a plan of its pair could be its own
 * or another's.
 */
function exitsOf(
  positions: readonly CryptoPosition[],
  plans: readonly PositionTpslPlan[],
): ReadonlyMap<CryptoPosition, Exits> {
  const exits = new Map<CryptoPosition, Exits>(positions.map((position) => [position, {}]));
  const doubtful = new Set<CryptoPosition>();
  for (const plan of plans) {
    const ofPair = positions.filter(({ symbol }) => symbol.toUpperCase() === String(plan.symbol).toUpperCase());
    const position = matchPositionForPlan(plan, ofPair);
    const found = position && exits.get(position);
    if (found) {
      const kind = kindOfPlan(plan);
      const nearest = liesAbove(kind, position.holdSide) ? Math.min : Math.max;
      found[kind] = nearest(found[kind] ?? plan.triggerPrice, plan.triggerPrice);
    } else if (plan.holdSideConfirmed !== true) for (const one of ofPair) doubtful.add(one);
  }
  for (const position of doubtful) exits.delete(position);
  return exits;
}
