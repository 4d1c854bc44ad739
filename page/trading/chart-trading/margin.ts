/*
 * Decides whether the account can carry a new order. `tradeAccount` reduces the exchange's account
 * data to what the check needs, `isFreshAccount` tells whether that data is recent enough, and
 * `checkMarginUse` allows the order, asks or blocks. Missing numbers stay null, so that unknown
 * isn't mistaken for zero.
 */
import { isRecord } from "../../../src/page-api/is-record";
import { finiteOrNull, positiveOrNull } from "../../state/numbers";
import type { FuturesAccountMeta } from "../../state/server/crypto-types";

/** The data of the futures account that limits the size of an order. */
export interface ChartTradeAccount extends Pick<FuturesAccountMeta, "marginMode" | "leverage"> {
  verfuegbarUsd: number | null;
  equityUsd: number | null;
}

/**
 * `maxOpenUsdt` takes precedence even when it is 0: with 500 available, the limit is still 0.
 */
export function tradeAccount(meta: FuturesAccountMeta): ChartTradeAccount {
  const { marginMode, leverage, maxOpenUsdt, availableUsdt, usdtEquity } = meta;
  return {
    marginMode,
    leverage: isRecord(leverage) ? leverage : {},
    verfuegbarUsd: typeof maxOpenUsdt === "number" ? maxOpenUsdt : finiteOrNull(availableUsdt),
    equityUsd: finiteOrNull(usdtEquity),
  };
}

const FRESH_MS = 30_000;

/** Both times must come from the same clock. */
export function isFreshAccount(readAt: number | null, now: number): boolean {
  // NaN fails both comparisons below, so an account that was never read is not fresh.
  const age = readAt === null ? Number.NaN : now - readAt;
  return age >= 0 && age <= FRESH_MS;
}

/** If an order needs a larger share of the equity as margin, the user is asked first. */
export const MARGIN_CONFIRM_SHARE = 0.5;

export type MarginCheck =
  | { art: "blockieren"; einsatzUsd: number | null; grund: "unbekannt" | "zuGross" }
  | { art: "nachfragen" | "ok"; einsatzUsd: number };

export interface MarginUse {
  positionUsd: number;
  hebel: number | null;
  verfuegbarUsd: number | null;
  equityUsd: number | null;
}

export function checkMarginUse({ positionUsd, hebel, verfuegbarUsd, equityUsd }: MarginUse): MarginCheck {
  // Written as `!(x > 0)` so that NaN is blocked too; `x <= 0` would let it through.
  if (!(positionUsd > 0) || !hebel || !(hebel > 0)) return { art: "blockieren", einsatzUsd: null, grund: "unbekannt" };
  const einsatzUsd = positionUsd / hebel;
  if (finiteOrNull(verfuegbarUsd) === null) return { art: "blockieren", einsatzUsd, grund: "unbekannt" };
  // The order of the checks matters: the cast holds only because the line above has ruled out
  // null.
  if (einsatzUsd > (verfuegbarUsd as number)) return { art: "blockieren", einsatzUsd, grund: "zuGross" };
  const equity = positiveOrNull(equityUsd);
  // Unknown or non-positive equity never counts as small, so the user is asked.
  const isSmall = equity !== null && einsatzUsd <= equity * MARGIN_CONFIRM_SHARE;
  return { art: isSmall ? "ok" : "nachfragen", einsatzUsd };
}
