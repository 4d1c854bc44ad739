import { useEffect, useRef, useState } from "react";
import { isRecord } from "../../../src/page-api/is-record";
import { useConnections } from "../../state/accounts/broker-store";
import { exchangeOfConnection } from "../../state/accounts/symbols/crypto-catalogue";
import { finiteOrNull } from "../../state/numbers";
import { soonOrFailed } from "../../state/server/api-client";
import { cryptoTradeApi, unlessRefused } from "../../state/server/crypto-routes";
import type { CryptoPositionsReply } from "../../state/server/crypto-types";
import { steadyNow } from "../../state/steady-clock";
import { exchangeAccounts } from "../../trading/crypto/exchange-accounts";
import { pollAccount } from "../../trading/crypto/pair/poll-account";
import {
  isNotOffered,
  subscribeCryptoPositions,
  subscribePositionsFeedStatus,
} from "../../trading/crypto/positions/positions-feed";
import { type BalancesReply, type CryptoAccountSummary, summarizeCryptoAccount } from "./crypto-account";

export const CRYPTO_ACCOUNT_POLL_MS = 10_000;

export interface CryptoAccount extends CryptoAccountSummary {
  isCurrent: boolean;
  /** When the figures were last current, by `steadyNow`. */
  toldAt: number | undefined;
}

type CryptoAccounts = ReadonlyMap<string, CryptoAccount>;

/** The money of every linked exchange account that tells it; one that has fallen silent keeps its last figures. */
export function useCryptoAccountSummaries(): readonly CryptoAccount[] {
  const linked = exchangeAccounts(useConnections(), {}).shown.map(({ id }) => id);
  const ids = JSON.stringify([...linked].sort());
  const [accounts, setAccounts] = useState<CryptoAccounts>(new Map());
  // Each goes on while others come and go: what has been read of it must not be lost.
  const followed = useRef(new Map<string, () => void>());
  useEffect(() => {
    const wanted = new Set(JSON.parse(ids) as string[]);
    const tell = (id: string, account: CryptoAccount | null) =>
      setAccounts((known) => {
        const next = new Map(known);
        if (account) next.set(id, account);
        else next.delete(id);
        return next;
      });
    for (const [id, end] of followed.current) {
      if (wanted.has(id)) continue;
      end();
      followed.current.delete(id);
      tell(id, null);
    }
    for (const id of wanted)
      if (!followed.current.has(id))
        followed.current.set(
          id,
          followAccount(id, (account) => tell(id, account)),
        );
  }, [ids]);
  useEffect(() => {
    const { current } = followed;
    return () => {
      for (const end of current.values()) end();
      current.clear();
    };
  }, []);
  return linked.flatMap((id) => accounts.get(id) ?? []);
}

/** Null for an exchange that has nothing to tell. */
function followAccount(connectionId: string, tell: (account: CryptoAccount | null) => void): () => void {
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
    everyMs: CRYPTO_ACCOUNT_POLL_MS,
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
