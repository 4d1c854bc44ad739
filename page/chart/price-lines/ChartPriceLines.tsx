import { Fragment, useCallback, useRef, useState } from "react";
import { pipSize } from "../../trading/metatrader/maths/symbol-maths";
import { OrderDraftStore, orderDraftOf } from "../../trading/metatrader/ticket/order-draft-store";
import type { ChartOverlayProps } from "../contract";
import { useLevelsInView } from "./levels-in-view";
import { collectLines, fittedLevels } from "./line-groups";
import { PRICE_LINE_SOURCES } from "./line-source-types";
import { PriceLinePills } from "./PriceLinePills";
import { useAxisFollowsLines } from "./use-axis-follows-lines";

/** Every price level that the terminal knows for the chart's symbol. */
export function ChartPriceLines(chart: ChartOverlayProps) {
  const { symbol, digits, barsRef } = chart;
  const lastClose = barsRef.current.at(-1)?.close ?? 0;
  const draftMoney = OrderDraftStore((state) => orderDraftOf(state, symbol).moveMoney);
  const own = PRICE_LINE_SOURCES.map((useSource) => useSource({ ...chart, lastClose }));
  const shown = chart.exchangeRecord((record) => record.lines);
  const sources = [...own, ...Object.values(shown)];
  const groups = sources.map(({ lines }) => lines);

  const [dragging, setDragging] = useState(false);
  const latest = useRef(sources);
  latest.current = sources;
  const onDraggingChange = useCallback((now: boolean) => {
    setDragging(now);
    for (const source of latest.current) source.onDraggingChange?.(now);
  }, []);
  const fitted = fittedLevels(groups);
  useLevelsInView(chart, fitted, dragging);
  useAxisFollowsLines(
    chart.refitPriceAxis,
    fitted.map(({ price }) => price),
    dragging,
  );

  return (
    <>
      <PriceLinePills
        chart={chart}
        lines={collectLines(groups)}
        figures={{
          digits,
          pipSize: pipSize(symbol),
          draftMoney,
        }}
        onDraggingChange={onDraggingChange}
      />
      {own.map(({ notice }, at) => (
        <Fragment key={at}>{notice}</Fragment>
      ))}
    </>
  );
}
