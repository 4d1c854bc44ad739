import { useEffect, useRef } from "react";
import type { CryptoMarket } from "../../../state/accounts/symbols/crypto-catalogue";
import { endOfAll } from "../../../state/end-of-all";
import type { CryptoHoldingsAnswer, CryptoMeta, CryptoPositionsReply } from "../../../state/server/crypto-types";
import { useReports } from "../../../state/use-answer";
import { pairTerms, spotFills, useKnown } from "../pair/pair-facts";
import {
  type PositionsFeedState,
  subscribeCryptoPositions,
  subscribePositionsFeedStatus,
} from "../positions/positions-feed";
import { ruleErrorKeyOf } from "../trade-errors";

export interface PairMeta {
  meta: CryptoMeta | null;
  /** The key of the error text if the data can't be loaded. */
  errorKey: string | null;
  /** Loads the data again, and then calls `onFirst` again. */
  reload(): void;
}

/** Returns the account data and the exchange's trading rules for a pair. `onFirst` gets each new pair's first data. */
export function usePairMeta(
  exchange: string,
  pair: string | null,
  market: CryptoMarket,
  onFirst?: (meta: CryptoMeta) => void,
): PairMeta {
  const place = pair === null ? null : { exchange, symbol: pair, market };
  const { value: meta, fault } = useKnown(pairTerms, place);
  const tellFirst = useRef(onFirst);
  tellFirst.current = onFirst;
  const of = JSON.stringify(place);
  const toldOf = useRef("");
  const before = useRef<CryptoMeta>(null);
  useEffect(() => {
    if (!meta || toldOf.current === of || meta === before.current) return;
    toldOf.current = of;
    tellFirst.current?.(meta);
  }, [meta, of]);
  const reload = () => {
    toldOf.current = "";
    before.current = meta;
    if (place) pairTerms.refresh(place);
  };
  return { meta, errorKey: meta || fault === null ? null : ruleErrorKeyOf(fault), reload };
}

export interface ExchangePositions {
  /** Null if nothing is known yet, or if the exchange isn't connected or doesn't offer positions. */
  reply: CryptoPositionsReply | null;
  state: PositionsFeedState;
}

const NOTHING: ExchangePositions = { reply: null, state: "loading" };

export const useExchangePositions = (exchange: string): ExchangePositions =>
  useReports(exchange, NOTHING, (tell) =>
    endOfAll([
      subscribePositionsFeedStatus(({ state }) => tell({ state }), exchange),
      subscribeCryptoPositions((reply) => tell({ reply }), exchange),
    ]),
  );

/** Returns the user's purchases and sales of the pair on the spot market. Null while they aren't known. */
export const useHoldings = (exchange: string, pair: string): CryptoHoldingsAnswer | null =>
  useKnown(spotFills, { exchange, symbol: pair, market: "spot" }).value;
