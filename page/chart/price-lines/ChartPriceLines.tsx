import { Fragment, useCallback, useRef, useState } from "react";
import { OrderDraftStore, orderDraftOf } from "../../trading/metatrader/order-draft-store";
import { pipSize, pipValuePerLot } from "../../trading/metatrader/symbol-maths";
import type { ChartPanelModel } from "../contract";
import { useAxisFollowsLines } from "../panel/use-axis-follows-lines";
import { useLevelsInView } from "./levels-in-view";
import { collectLines, fittedPrices } from "./line-groups";
import { PriceLinePills } from "./PriceLinePills";
import { PRICE_LINE_SOURCES } from "./sources";

type Props = Pick<ChartPanelModel, "overlay" | "group" | "refitPriceAxis">;

/** Every price level that the terminal knows for the chart's symbol. */
export function ChartPriceLines({ overlay, group, refitPriceAxis }: Props) {
  const { symbol, digits, barsRef } = overlay;
  const lastClose = barsRef.current.at(-1)?.close ?? 0;
  const draftVolume = OrderDraftStore((state) => orderDraftOf(state, symbol).volume);
  const sources = PRICE_LINE_SOURCES.map((useSource) => useSource({ ...overlay, group, lastClose }));
  const groups = sources.map(({ lines }) => lines);

  const [dragging, setDragging] = useState(false);
  const latest = useRef(sources);
  latest.current = sources;
  const onDraggingChange = useCallback((now: boolean) => {
    setDragging(now);
    for (const source of latest.current) source.onDraggingChange?.(now);
  }, []);
  const fitted = fittedPrices(groups);
  useLevelsInView(overlay, fitted, dragging);
  useAxisFollowsLines(refitPriceAxis, fitted, dragging);

  return (
    <>
      <PriceLinePills
        chart={overlay}
        lines={collectLines(groups)}
        figures={{
          digits,
          pipSize: pipSize(symbol),
          pipValue: pipValuePerLot(symbol),
          refPrice: lastClose,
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
