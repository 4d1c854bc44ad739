import { isRecord } from "../../../src/page-api/is-record";
import { numberOf } from "../../feeds/numbers";
import { exchangeOfConnection } from "../../state/accounts/symbols/crypto-catalogue";
import { finiteOrNull } from "../../state/numbers";
import { soonOrFailed } from "../../state/server/api-client";
import { cryptoTradeApi, unlessRefused } from "../../state/server/crypto-routes";
import type { CryptoPositionsReply } from "../../state/server/crypto-types";
import { steadyNow } from "../../state/when";
import { pollAccount } from "../../trading/crypto/pair/poll-account";
import {
  isNotOffered,
  subscribeCryptoPositions,
  subscribePositionsFeedStatus,
} from "../../trading/crypto/positions/positions-feed";
import { type BalancesReply, type CryptoAccountSummary, summarizeCryptoAccount } from "./crypto-account";

const POLL_MS = 10_000;

export interface CryptoAccount extends CryptoAccountSummary {
  isCurrent: boolean;
  /** The last time when the figures were current, in ms by `steadyNow`. */
  receivedAt: number | undefined;
}

/**
 * Calls `tell` with the account's figures on every change, or with null if the exchange doesn't report them. Returns a
 * function that ends the subscription.
 */
export function followCryptoAccount(connectionId: string, tell: (account: CryptoAccount | null) => void): () => void {
  const exchange = exchangeOfConnection(connectionId) ?? "";
  let positions: CryptoPositionsReply | null | undefined;
  /** Undefined before the first answer or error. Null if no balances are available. */
  let balances: BalancesReply | null | undefined;
  let arePositionsLive = false;
  let areBalancesOld = false;
  let receivedAt: number | undefined;
  const publish = () => {
    if (positions === null) tell(null);
    else if (positions && balances !== undefined) {
      const summary = summarizeCryptoAccount(connectionId, exchange, positions, balances);
      const isCurrent = arePositionsLive && !areBalancesOld;
      if (isCurrent) receivedAt = steadyNow();
      tell({ ...summary, isCurrent, receivedAt });
    }
  };
  // Use the same list of positions as all other panels, because a separate request could give other figures.
  const endPositions = subscribeCryptoPositions((reply) => {
    positions = reply;
    publish();
  }, exchange);
  const endStatus = subscribePositionsFeedStatus(({ state }) => {
    arePositionsLive = state === "live";
    publish();
  }, exchange);
  const poll = pollAccount(exchange, ["positions"], {
    everyMs: () => POLL_MS,
    ask: () => soonOrFailed(unlessRefused(cryptoTradeApi.balances(exchange))).then(readBalances),
    take: (reply) => {
      balances = reply;
      areBalancesOld = false;
      publish();
    },
    failed: (error) => {
      // Keep the last balances, so that the account doesn't seem to lose all money outside its positions.
      balances = isNotOffered(error) ? null : (balances ?? null);
      areBalancesOld = balances !== null;
      publish();
    },
  });
  return () => {
    endPositions();
    endStatus();
    poll.end();
  };
}

function readBalances(answer: unknown): BalancesReply {
  if (!isRecord(answer) || !Array.isArray(answer.buckets)) throw new Error("the balances can't be read");
  // The server may send the amounts as strings.
  const totalUsdt = finiteOrNull(numberOf(answer.totalUsdt));
  if (totalUsdt === null) throw new Error("the balances can't be read");
  const buckets = answer.buckets.filter(isRecord).map(({ type, usdtValue }) => ({
    type: String(type),
    usdtValue: finiteOrNull(numberOf(usdtValue)),
  }));
  return { ok: true, buckets, totalUsdt, totalComplete: answer.totalComplete === true };
}
