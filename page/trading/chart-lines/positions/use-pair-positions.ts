import { useEffect } from "react";
import type { ChartOverlayProps } from "../../../chart/contract";
import { BeatView } from "../../../state/beat";
import type { CryptoPosition, PositionTpslPlan } from "../../../state/server/crypto-types";
import { useTold } from "../../../state/use-answer";
import { subscribeBitgetMark } from "../../crypto/positions/mark-ticker";
import {
  type PositionsFeedStatus,
  subscribeCryptoPositions,
  subscribePositionsFeedStatus,
} from "../../crypto/positions/positions-feed";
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
export const useIsOld = (exchange: string | null): boolean =>
  useTold<Partial<PositionsFeedStatus>>(exchange, {}, (tell) => subscribePositionsFeedStatus(tell, exchange)).state ===
  "stale";

/** Null while there is none that can be trusted. */
export const useMark = (exchange: string | null, pair: string | null): number | null =>
  useTold(JSON.stringify([exchange, pair]), NO_MARK, (tell) => {
    let newest: number | null = null;
    const view = new BeatView(() => tell({ mark: newest }));
    const leave = subscribeBitgetMark(exchange, pair, (tick) => {
      newest = tick?.mark ?? null;
      if (newest === null) view.show();
      else view.changed();
    });
    return () => {
      leave();
      view.end();
    };
  }).mark;

const NO_MARK: { mark: number | null } = { mark: null };

/** The pair's stops and targets; undefined until they are told, and null where the exchange offers none. */
export const usePlans = (exchange: string | null, pair: string | null): Plans["plans"] =>
  useTold<Plans>(exchange && pair && JSON.stringify([exchange, pair]), {}, (tell) =>
    subscribePositionTpsl(
      (told) => tell({ plans: told?.filter(({ symbol }) => symbol === pair) ?? null }),
      exchange ?? "",
    ),
  ).plans;

interface Plans {
  plans?: readonly PositionTpslPlan[] | null;
}
