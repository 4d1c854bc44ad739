import { useMemo, useState } from "react";
import type { ChartOverlayProps } from "../../../chart/contract";
import {
  ChartPositionsFilterStore,
  filterVisibleConnections,
  hiddenConnectionsForGroup,
  isConnectionVisible,
} from "../../../chart/positions-filter-store";
import type { PriceLine } from "../../../chart/price-line";
import { useShownLines } from "../../../chart/use-shown-lines";
import { ChartNotice } from "../../../controls/ChartNotice";
import { useConnectionAccountSummaries } from "../../../state/accounts/account-summaries";
import { useT } from "../../../texts";
import { formatPrice, ToastsOf, usePlace } from "../../../ui";
import type { ChartMtPosition } from "../../metatrader/chart/chart-mt-position";
import { useChartMtPositions } from "../../metatrader/chart/use-chart-mt-positions";
import { estimateStopOutPrice } from "../../metatrader/maths/stop-out-price";
import { closingPriceOf } from "../../metatrader/sending/position-commands";
import { useLineOwner } from "../use-line-owner";
import { type MtPositionActions, mtPositionLines } from "./mt-position-lines";

/** Shows the chart's open MetaTrader positions, and the estimated price at which the broker would close a position. */
export function MtLines(chart: ChartOverlayProps) {
  const { panelId, symbol, digits, barsRef, group } = chart;
  const lastClose = barsRef.current.at(-1)?.close ?? 0;
  const t = useT();
  usePlace(panelId, chart.containerRef);
  const positions = useChartMtPositions({ panelId, symbol, barsRef, t });
  const hidden = ChartPositionsFilterStore((state) => hiddenConnectionsForGroup(state, group));
  const drag = useLevelDrag();
  // During a drag, show the list in which the dragged stop or target already has its new price. Filter this list, too,
  // or the positions of hidden accounts would appear.
  const list = drag.isPreviewed ? positions.posListShown : positions.posList;
  const visible = useMemo(
    () => filterVisibleConnections(list, hidden, ({ connectionId }) => connectionId),
    [list, hidden],
  );

  const mayMove = ({ connectionId }: ChartMtPosition) =>
    isConnectionVisible(hiddenConnectionsForGroup(ChartPositionsFilterStore.getState(), group), connectionId);
  const ownerOf = useLineOwner(chart);
  const actions: MtPositionActions = {
    onDrag: (position, level, price) => {
      if (mayMove(position)) drag.preview(() => positions.handlePositionDrag(position, level, price));
    },
    onDragEnd: (position, level, price) => {
      if (mayMove(position)) void drag.send(() => positions.handlePositionDragEnd(position, level, price));
    },
    onClose: (position) => void positions.handlePositionClose(position),
  };
  const mtPositions = mtPositionLines(visible, digits, actions, ownerOf);
  const feedback = positions.posModFeedback;
  useShownLines(chart.exchangeRecord, "metatrader", {
    lines: { mtPositions, stopOut: useStopOut(visible, lastClose, digits) },
    onDraggingChange: drag.onDraggingChange,
  });
  return (
    feedback && (
      <ChartNotice tone={feedback.ok ? "success" : "danger"}>
        <ToastsOf place={panelId} closeLabel={t("common.close")} />
      </ChartNotice>
    )
  );
}

/**
 * Returns the line for the estimated stop-out price. Only works for a single position, because several positions share
 * the account's margin. `close` is the chart's last price.
 */
function useStopOut(visible: readonly ChartMtPosition[], close: number, digits: number): PriceLine[] {
  const t = useT();
  const summaries = useConnectionAccountSummaries();
  const [position, second] = visible;
  const account = position && summaries.find(({ connectionId }) => connectionId === position.connectionId);
  if (!position || second || !account?.isCurrent) return [];
  const { side, entry, profit } = position;
  const current = closingPriceOf(position) ?? close;
  const price = estimateStopOutPrice({ side, entry, current, profit, equity: account.equity, margin: account.margin });
  if (price === null) return [];
  return [
    {
      id: "stopout-est",
      price,
      kind: "stopout",
      source: "info",
      draggable: false,
      label: `${t("chart.stopOutLabel")} ${formatPrice(price, digits)}`,
      exactLabel: true,
      titleText: t("chart.stopOutTooltip"),
    },
  ];
}

/** After the user has dragged a stop or target, keeps it at its new price until the outcome of the change is known. */
function useLevelDrag() {
  const [isPreviewed, setPreviewed] = useState(false);
  const hands = useMemo(() => {
    let underPointer = false;
    let onTheWay = 0;
    const settled = () => {
      if (!underPointer && onTheWay === 0) setPreviewed(false);
    };
    return {
      preview(show: () => void) {
        setPreviewed(true);
        show();
      },
      async send(change: () => Promise<void>) {
        onTheWay += 1;
        await change();
        onTheWay -= 1;
        settled();
      },
      onDraggingChange(dragging: boolean) {
        underPointer = dragging;
        settled();
      },
    };
  }, []);
  return { isPreviewed, ...hands };
}
