import { useEffect, useState } from "react";
import type { ChartOverlayProps } from "../../../chart/contract";
import { BeatView } from "../../../state/beat";
import type { CryptoPosition, PositionTpslPlan } from "../../../state/server/crypto-types";
import { subscribeBitgetMark } from "../../crypto/positions/mark-ticker";
import { subscribeCryptoPositions, subscribePositionsFeedStatus } from "../../crypto/positions/positions-feed";
import { subscribePositionTpsl } from "../../crypto/stops/tpsl-plans";

type Chart = Pick<ChartOverlayProps, "crypto" | "exchangeRecord">;

const NO_POSITIONS: readonly CryptoPosition[] = [];

/**
 * Keeps the positions of the chart's pair in the record that all overlays read. Those that were told last stay while the
 * server doesn't reach the exchange: most likely they are still open.
 */
export function usePairPositions({ crypto, exchangeRecord }: Chart): readonly CryptoPosition[] {
  const { exchangeId, pair } = crypto;
  useEffect(() => {
    if (!exchangeId || !pair) return;
    let shown = "";
    const end = subscribeCryptoPositions((reply) => {
      const all = reply?.futures?.positions;
      const positions = Array.isArray(all) ? all.filter(({ symbol }) => symbol === pair) : null;
      // Told every few seconds: what hasn't changed must not draw the chart's lines anew.
      const next = JSON.stringify(positions);
      if (next !== shown) exchangeRecord.setState({ positions });
      shown = next;
    }, exchangeId);
    return () => {
      end();
      exchangeRecord.setState({ positions: null });
    };
  }, [exchangeId, pair, exchangeRecord]);

  return exchangeRecord((record) => record.positions) ?? NO_POSITIONS;
}

/** The positions shown are those that were told last: nobody answers now. */
export function useIsOld(exchange: string | null): boolean {
  const [isOld, setIsOld] = useState(false);
  useEffect(() => {
    if (!exchange) return;
    const end = subscribePositionsFeedStatus(({ state }) => setIsOld(state === "stale"), exchange);
    return () => {
      end();
      setIsOld(false);
    };
  }, [exchange]);
  return isOld;
}

/** Null while there is none that can be trusted. */
export function useMark(exchange: string | null, pair: string | null): number | null {
  const [mark, setMark] = useState<number | null>(null);
  useEffect(() => {
    let newest: number | null = null;
    const view = new BeatView(() => setMark(newest));
    const leave = subscribeBitgetMark(exchange, pair, (tick) => {
      newest = tick?.mark ?? null;
      if (newest === null) view.show();
      else view.changed();
    });
    return () => {
      leave();
      view.end();
    };
  }, [exchange, pair]);
  return mark;
}

/** The pair's stops and targets; undefined until they are told, and null where the exchange offers none. */
export function usePlans(exchange: string | null, pair: string | null): readonly PositionTpslPlan[] | null | undefined {
  const [plans, setPlans] = useState<readonly PositionTpslPlan[] | null>();
  useEffect(() => {
    if (!exchange || !pair) return;
    const end = subscribePositionTpsl(
      (told) => setPlans(told?.filter(({ symbol }) => symbol === pair) ?? null),
      exchange,
    );
    return () => {
      end();
      setPlans(undefined);
    };
  }, [exchange, pair]);
  return plans;
}
