import type { ConnectionAccountSummary } from "../../state/accounts/account-figures";
import { type PartialList, sumOf, wholeSumOf } from "../../state/partial-list";
import type { CryptoPosition, CryptoPositionsReply } from "../../state/server/crypto-types";
import { t } from "../../texts";
import { allPositions } from "../../trading/crypto/positions/position-figures";
import { toCents } from "../history/deals";

/** A part of an exchange account, such as the savings or the money for futures. */
export interface AccountBucket {
  type: string;
  /** Null if the exchange didn't report the value. */
  usdtValue: number | null;
}

export interface BalancesReply {
  ok: boolean;
  buckets: readonly AccountBucket[];
  totalUsdt: number;
  totalComplete: boolean;
}

export interface CryptoAccountSummary extends ConnectionAccountSummary {
  buckets: PartialList<AccountBucket>;
}

export const bucketName = (type: string): string => t(`account.bucket_${type}`, type);

/**
 * Returns the figures of an account at an exchange. If the exchange doesn't report the account's balance, the balance
 * is calculated from the account's coins and positions.
 */
export function summarizeCryptoAccount(
  connectionId: string,
  label: string,
  reply: CryptoPositionsReply,
  balances: BalancesReply | null,
): CryptoAccountSummary {
  const { spot } = reply;
  const positions = allPositions(reply);
  // Without a list of positions, the sum is unknown and not 0.
  const sum = (pick: (position: CryptoPosition) => unknown) =>
    positions ? wholeSumOf({ rows: positions, missing: [] }, pick) : null;
  const margin = sum(({ marginSize }) => marginSize);
  const profit = sum(({ unrealizedPL }) => unrealizedPL);
  const total = balances?.ok && balances.buckets.length > 0 ? toCents(balances.totalUsdt) : null;
  const coins = sumOf(
    { rows: spot?.assets ?? [], missing: [] },
    (asset) => asset.valueUsdt,
    ({ coin }) => coin,
  );
  const balance = total ?? (spot || positions ? toCents((coins.sum ?? 0) + (margin ?? 0)) : null);
  const buckets = bucketsOf(balances);
  const inFutures = balances?.buckets.find(({ type }) => type === "futures")?.usdtValue ?? null;
  return {
    connectionId,
    label,
    balance,
    equity: total ?? (balance === null || profit === null ? null : toCents(balance + profit)),
    margin,
    freeMargin: inFutures === null || margin === null ? null : toCents(Math.max(0, inFutures - margin)),
    profit,
    currency: "USDT",
    buckets: total === null ? { ...buckets, missing: [...buckets.missing, ...coins.missing] } : buckets,
  };
}

function bucketsOf(balances: BalancesReply | null): PartialList<AccountBucket> {
  const { buckets: rows = [], totalComplete = false } = balances ?? {};
  const unread = rows.filter(({ usdtValue }) => usdtValue === null).map(({ type }) => bucketName(type));
  return { rows, missing: totalComplete || unread.length > 0 ? unread : [t("account.bucketOthers")] };
}
