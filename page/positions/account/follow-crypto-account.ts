import { isRecord } from "../../../src/page-api/is-record";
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
  /** When the figures were last current, by `steadyNow`. */
  toldAt: number | undefined;
}

/** Null for an exchange that has nothing to tell. */
export function followCryptoAccount(connectionId: string, tell: (account: CryptoAccount | null) => void): () => void {
  const exchange = exchangeOfConnection(connectionId) ?? "";
  let positions: CryptoPositionsReply | null | undefined;
  /** Undefined until the exchange has answered or refused. */
  let balances: BalancesReply | null | undefined;
  let arePositionsLive = false;
  let areBalancesOld = false;
  let toldAt: number | undefined;
  const publish = () => {
    if (positions === null) tell(null);
    else if (positions && balances !== undefined) {
      const summary = summarizeCryptoAccount(connectionId, exchange, positions, balances);
      const isCurrent = arePositionsLive && !areBalancesOld;
      if (isCurrent) toldAt = steadyNow();
      tell({ ...summary, isCurrent, toldAt });
    }
  };
  // The same positions as in every other panel: two readings of one account would disagree.
  const endPositions = subscribeCryptoPositions((reply) => {
    positions = reply;
    publish();
  }, exchange);
  const endStatus = subscribePositionsFeedStatus(({ state }) => {
    arePositionsLive = state === "live";
    publish();
  }, exchange);
  const poll = pollAccount(exchange, ["positions"], {
    everyMs: POLL_MS,
    ask: () => soonOrFailed(unlessRefused(cryptoTradeApi.balances(exchange))).then(readBalances),
    take: (reply) => {
      balances = reply;
      areBalancesOld = false;
      publish();
    },
    failed: (error) => {
      // One lost answer must not make an account poorer by all that lies outside its positions.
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
  if (!isRecord(answer) || !Array.isArray(answer.buckets) || finiteOrNull(answer.totalUsdt) === null)
    throw new Error("the balances can't be read");
  const buckets = answer.buckets.filter(isRecord).map(({ type, usdtValue }) => ({
    type: String(type),
    usdtValue: finiteOrNull(usdtValue),
  }));
  return { ok: true, buckets, totalUsdt: answer.totalUsdt as number, totalComplete: answer.totalComplete === true };
}
