import { toCents } from "../../positions/history/deals";
import { nameOfAccount } from "../../state/accounts/account-name";
import { accountNewsNow, currentFigures, openMtPositions } from "../../state/accounts/account-news";
import { BrokerStore } from "../../state/accounts/broker-store";
import { silentAccounts } from "../../state/accounts/silent-accounts";
import { isSameMarket } from "../../state/accounts/symbols/instrument";
import { finiteOrNull } from "../../state/numbers";
import { type PartialList, sumOf, wholeSumOf } from "../../state/partial-list";
import type { CryptoPosition, CryptoPositionsReply, PositionTpslPlan } from "../../state/server/crypto-types";
import { allPositions } from "../../trading/crypto/positions/position-figures";
import { readCryptoPositions } from "../../trading/crypto/positions/positions-feed";
import { accountOf } from "../../trading/crypto/sending/exchange-commands";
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
  /** True if it isn't known whether the position has a stop and a target. */
  stopsUnknown?: boolean;
}

interface AccountContext {
  account?: CoachAccount;
  positions: PartialList<CoachPosition>;
}

const MAX_SYMBOL_LENGTH = 32;

/**
 * Returns the balance of a MetaTrader account, and the open positions, beginning with those in `symbol`. Without a
 * `connectionId`, the balance is that of the first account. With `alone`, only this account's positions are returned,
 * otherwise those of all accounts.
 */
export function metaTraderContext(symbol: string, connectionId: string | null, alone: boolean): AccountContext {
  const news = accountNewsNow();
  const [first = ""] = news.summaries.keys();
  // Use the first account only if `connectionId` is null. If the requested account has no current figures, don't return
  // those of another account, because the coach would judge by the wrong balance.
  const figures = currentFigures(news, connectionId ?? first);
  const silent = silentAccounts(news, BrokerStore.getState().connections);
  const isAsked = (id: string) => !alone || id === connectionId;
  const positions = openMtPositions(news)
    .filter((row) => isAsked(row.connectionId) && !silent.has(row.connectionId))
    .flatMap((row): CoachPosition[] => {
      const { type, volume } = row;
      if ((type !== "buy" && type !== "sell") || volume === null || row.symbol === null) return [];
      return [
        {
          symbol: row.symbol.slice(0, MAX_SYMBOL_LENGTH),
          side: type,
          volume,
          entry: row.openPrice,
          sl: row.sl,
          tp: row.tp,
          profit: row.profit,
        },
      ];
    });
  const isOfChart = (position: CoachPosition) => isSameMarket(position.symbol, symbol);
  return {
    ...(figures && { account: { balance: figures.balance, equity: figures.equity, profit: figures.profit } }),
    positions: {
      rows: [...positions.filter(isOfChart), ...positions.filter((position) => !isOfChart(position))],
      missing: [...silent.keys()].filter(isAsked).map((id) => nameOfAccount(id, id)),
    },
  };
}

export async function exchangeContext(exchange: string): Promise<AccountContext> {
  const [reply, plans] = await Promise.all([
    readCryptoPositions(exchange).catch(() => null),
    readPositionPlans(exchange).catch(() => null),
  ]);
  const missing = allPositions(reply) ? [] : [nameOfAccount(accountOf(exchange), exchange)];
  if (!reply) return { positions: { rows: [], missing } };
  const open = (reply.futures?.positions ?? []).filter(({ size }) => finiteOrNull(size));
  const exits = plans && exitsOf(open, plans);
  const rows = open.map((position): CoachPosition => {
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
  });
  return { account: exchangeAccount(reply), positions: { rows, missing } };
}

/**
 * Returns the figures of an exchange account. Its balance is the value of its coins plus the money in its futures
 * account.
 */
function exchangeAccount(reply: CryptoPositionsReply): CoachAccount {
  const told = { rows: allPositions(reply) ?? [], missing: allPositions(reply) ? [] : ["?"] };
  const profit = wholeSumOf(told, ({ unrealizedPL }) => unrealizedPL);
  const inFutures = finiteOrNull(reply.konto?.guthabenUsdt) ?? wholeSumOf(told, ({ marginSize }) => marginSize);
  // A coin without a price isn't counted, because its value isn't known.
  const { sum: coins } = sumOf(
    { rows: reply.spot?.assets ?? [], missing: [] },
    ({ valueUsdt }) => valueUsdt,
    ({ coin }) => coin,
  );
  const balance = inFutures === null || coins === null ? null : toCents(coins + inFutures);
  const equity = balance === null || profit === null ? null : toCents(balance + profit);
  return { balance, equity, profit, currency: "USDT" };
}

type Exits = { sl?: number; tp?: number };

/**
 * Returns the nearest stop and the nearest target of each position. If it isn't clear to which position of a pair a
 * stop or target belongs, all positions of this pair are left out.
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
