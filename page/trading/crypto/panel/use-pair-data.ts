import { useEffect, useRef, useState } from "react";
import { isRecord } from "../../../../src/page-api/is-record";
import type { CryptoMarket } from "../../../state/accounts/symbols/crypto-catalogue";
import { startPoll } from "../../../state/poll";
import { soonOrFailed } from "../../../state/server/api-client";
import { cryptoTradeApi, unlessRefused } from "../../../state/server/crypto-routes";
import type { CryptoHoldingsAnswer, CryptoMeta, CryptoPositionsReply } from "../../../state/server/crypto-types";
import {
  type PositionsFeedState,
  subscribeCryptoPositions,
  subscribePositionsFeedStatus,
} from "../positions/positions-feed";
import { tradeErrorKeyOf } from "../trade-errors";

const READ_EVERY_MS = 6000;

export interface PairMeta {
  meta: CryptoMeta | null;
  /** Why there is none. */
  errorKey: string | null;
  /** Reads rules and account anew, and takes them for the first ones. */
  reload(): void;
}

/** The exchange's rules for a pair and the account's figures. `onFirst` gets those that a new pair begins with. */
export function usePairMeta(
  exchange: string,
  pair: string | null,
  market: CryptoMarket,
  onFirst?: (meta: CryptoMeta) => void,
): PairMeta {
  const of = JSON.stringify([exchange, pair, market]);
  const [known, setKnown] = useState<{ of: string; meta: CryptoMeta | null; errorKey: string | null }>();
  const tellFirst = useRef(onFirst);
  tellFirst.current = onFirst;
  const reload = useRef(() => {});
  useEffect(() => {
    if (!pair) return;
    let isFirst = true;
    const poll = startPoll({
      everyMs: READ_EVERY_MS,
      ask: () => readMeta(exchange, pair, market),
      take: (meta) => {
        setKnown({ of, meta, errorKey: null });
        if (isFirst) tellFirst.current?.(meta);
        isFirst = false;
      },
      failed: (error) =>
        setKnown((last) =>
          last?.of === of && last.meta ? last : { of, meta: null, errorKey: tradeErrorKeyOf(error) },
        ),
    });
    reload.current = () => {
      isFirst = true;
      poll.askNow();
    };
    return () => {
      reload.current = () => {};
      poll.end();
    };
  }, [exchange, pair, market, of]);
  const { meta, errorKey } = known?.of === of ? known : { meta: null, errorKey: null };
  return { meta, errorKey, reload: () => reload.current() };
}

export async function readMeta(exchange: string, pair: string, market: CryptoMarket): Promise<CryptoMeta> {
  const meta: unknown = await soonOrFailed(unlessRefused(cryptoTradeApi.meta(pair, market, exchange)));
  const rule = isRecord(meta) && isRecord(meta.rule) ? meta.rule : {};
  const isUsable = [rule.pricePrecision, rule.quantityPrecision].every((digits) => Number.isInteger(digits));
  if (!isUsable) throw new Error("the pair's rules can't be read");
  return meta as CryptoMeta;
}

export interface ExchangePositions {
  /** Null while nothing is known, or where the exchange has none to offer. */
  reply: CryptoPositionsReply | null;
  state: PositionsFeedState;
}

export function useExchangePositions(exchange: string): ExchangePositions {
  const [known, setKnown] = useState<Partial<ExchangePositions> & { of?: string }>({});
  useEffect(() => {
    const change = (patch: Partial<ExchangePositions>) =>
      setKnown((last) => ({ ...(last.of === exchange ? last : {}), ...patch, of: exchange }));
    const ends = [
      subscribePositionsFeedStatus(({ state }) => change({ state }), exchange),
      subscribeCryptoPositions((reply) => change({ reply }), exchange),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [exchange]);
  const { reply = null, state = "loading" } = known.of === exchange ? known : {};
  return { reply, state };
}

/** The user's purchases and sales of the pair on the spot market; null while they aren't known. */
export function useHoldings(exchange: string, pair: string | null): CryptoHoldingsAnswer | null {
  const of = JSON.stringify([exchange, pair]);
  const [known, setKnown] = useState<{ of: string; answer: CryptoHoldingsAnswer }>();
  useEffect(() => {
    if (!pair) return;
    const poll = startPoll({
      everyMs: READ_EVERY_MS,
      restsHidden: true,
      ask: () => soonOrFailed(cryptoTradeApi.holdings(pair, exchange)),
      take: (answer) => {
        if (isRecord(answer) && Array.isArray(answer.fills)) setKnown({ of, answer });
      },
    });
    return poll.end;
  }, [exchange, pair, of]);
  return known?.of === of ? known.answer : null;
}
