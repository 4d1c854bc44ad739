import { useEffect } from "react";
import type { ChartOverlayProps } from "../../../chart/contract";
import { BeatView } from "../../../state/beat";
import type { CryptoPosition, PositionTpslPlan } from "../../../state/server/crypto-types";
import { useReports } from "../../../state/use-answer";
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
 * Keeps the positions of the chart's pair in the record that all overlays read. While the server can't reach the
 * exchange, the last known positions stay, because they are most likely still open.
 */
export function usePairPositions({ crypto, exchangeRecord }: Chart): readonly CryptoPosition[] {
  const { exchangeId, pair } = crypto;
  useEffect(() => {
    if (!exchangeId || !pair) return;
    let shown = "";
    const end = subscribeCryptoPositions((reply) => {
      const all = reply?.futures?.positions;
      const positions = Array.isArray(all) ? all.filter(({ symbol }) => symbol === pair) : null;
      // Positions arrive every few seconds. Ignore unchanged ones, because each update draws the chart's lines again.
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

/** Returns true if the shown positions are outdated, because new ones can't be read now. */
export const useIsOld = (exchange: string | null): boolean =>
  useReports<Partial<PositionsFeedStatus>>(exchange, {}, (tell) => subscribePositionsFeedStatus(tell, exchange))
    .state === "stale";

/** Returns the pair's mark price, or null while there is no reliable one. */
export const useMark = (exchange: string | null, pair: string | null): number | null =>
  useReports(JSON.stringify([exchange, pair]), NO_MARK, (tell) => {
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

/**
 * Returns the pair's stops and targets. Undefined until they are loaded. Null if the exchange isn't connected or
 * doesn't support them.
 */
export const usePlans = (exchange: string | null, pair: string | null): Plans["plans"] =>
  useReports<Plans>(exchange && pair && JSON.stringify([exchange, pair]), {}, (tell) =>
    subscribePositionTpsl(
      (told) => tell({ plans: told?.filter(({ symbol }) => symbol === pair) ?? null }),
      exchange ?? "",
    ),
  ).plans;

interface Plans {
  plans?: readonly PositionTpslPlan[] | null;
}
