import { Fragment, useCallback, useRef, useState } from "react";
import { OrderDraftStore, orderDraftOf } from "../../trading/metatrader/order-draft-store";
import { pipSize, pipValuePerLot } from "../../trading/metatrader/symbol-maths";
import type { ChartOverlayProps } from "../contract";
import { useAxisFollowsLines } from "../panel/use-axis-follows-lines";
import { useLevelsInView } from "./levels-in-view";
import { collectLines, fittedPrices } from "./line-groups";
import { PriceLinePills } from "./PriceLinePills";
import { PRICE_LINE_SOURCES } from "./sources";

/** Every price level that the terminal knows for the chart's symbol. */
export function ChartPriceLines(chart: ChartOverlayProps) {
  const { symbol, digits, barsRef } = chart;
  const lastClose = barsRef.current.at(-1)?.close ?? 0;
  const draftVolume = OrderDraftStore((state) => orderDraftOf(state, symbol).volume);
  const sources = PRICE_LINE_SOURCES.map((useSource) => useSource({ ...chart, lastClose }));
  const groups = sources.map(({ lines }) => lines);

  const [dragging, setDragging] = useState(false);
  const latest = useRef(sources);
  latest.current = sources;
  const onDraggingChange = useCallback((now: boolean) => {
    setDragging(now);
    for (const source of latest.current) source.onDraggingChange?.(now);
  }, []);
  const fitted = fittedPrices(groups);
  useLevelsInView(chart, fitted, dragging);
  useAxisFollowsLines(chart.refitPriceAxis, fitted, dragging);

  return (
    <>
      <PriceLinePills
        chart={chart}
        lines={collectLines(groups)}
        figures={{
          digits,
          pipSize: pipSize(symbol),
          pipValue: pipValuePerLot(symbol),
          draftVolume,
        }}
        onDraggingChange={onDraggingChange}
      />
      {sources.map(({ notice }, at) => (
        <Fragment key={at}>{notice}</Fragment>
      ))}
    </>
  );
}
