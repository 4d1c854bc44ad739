import type { ConnectionAccountSummary } from "../../state/accounts/account-figures";
import { finiteOrNull } from "../../state/numbers";
import type { CryptoPositionsReply } from "../../state/server/crypto-types";
import { allPositions } from "../../trading/crypto/positions/position-figures";
import { toCents } from "../history/deals";

/** A part of an exchange account, such as what lies in savings. */
export interface AccountBucket {
  type: string;
  /** Null when the exchange didn't tell. */
  usdtValue: number | null;
}

export interface BalancesReply {
  ok: boolean;
  buckets: readonly AccountBucket[];
  totalUsdt: number;
  totalComplete: boolean;
}

export interface CryptoAccountSummary extends ConnectionAccountSummary {
  buckets: readonly AccountBucket[] | null;
  bucketsComplete: boolean;
}

/** The money of an exchange account: what all its parts are worth, or else what its positions alone tell. */
export function summarizeCryptoAccount(
  connectionId: string,
  label: string,
  reply: CryptoPositionsReply,
  balances: BalancesReply | null,
): CryptoAccountSummary {
  const { spot } = reply;
  const positions = allPositions(reply);
  const margin = sumOf(positions, ({ marginSize }) => marginSize);
  const profit = sumOf(positions, ({ unrealizedPL }) => unrealizedPL);
  const total = balances?.ok && balances.buckets.length > 0 ? toCents(balances.totalUsdt) : null;
  const balance = total ?? toCents((sumOf(spot?.assets, ({ valueUsdt }) => valueUsdt) ?? 0) + (margin ?? 0));
  const inFutures = balances?.buckets.find(({ type }) => type === "futures")?.usdtValue ?? null;
  return {
    connectionId,
    label,
    balance,
    equity: total ?? toCents(balance + (profit ?? 0)),
    margin,
    freeMargin: inFutures === null || margin === null ? null : toCents(Math.max(0, inFutures - margin)),
    profit,
    currency: "USDT",
    buckets: balances?.buckets ?? null,
    bucketsComplete: balances?.totalComplete ?? false,
  };
}

/** In whole cents; null without a list, which is not the same as an empty one. */
function sumOf<R>(rows: readonly R[] | undefined, pick: (row: R) => unknown): number | null {
  return rows ? toCents(rows.reduce((sum, row) => sum + (finiteOrNull(pick(row)) ?? 0), 0)) : null;
}
