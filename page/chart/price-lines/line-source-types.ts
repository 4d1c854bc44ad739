import type { ReactNode } from "react";
import type { ChartOverlayProps } from "../contract";
import type { LineGroups } from "./line-groups";
import { useAlertLines } from "./use-alert-lines";
import { useKiLines } from "./use-ki-lines";
import { useMtLines } from "./use-mt-lines";
import { useDraftLines, useRiskLines } from "./use-order-lines";

export interface PriceLineChart extends ChartOverlayProps {
  /** The close of the last bar, 0 without bars; as new as the render. */
  lastClose: number;
}

export interface PriceLineSource {
  lines: LineGroups;
  /** What the source says over the chart. */
  notice?: ReactNode;
  /** A pill of any source is being dragged, or no longer. */
  onDraggingChange?(dragging: boolean): void;
}

/** Everything that puts levels on a chart. Each is a hook, so the list never changes while the program runs. */
export const PRICE_LINE_SOURCES: readonly ((chart: PriceLineChart) => PriceLineSource)[] = [
  useDraftLines,
  useRiskLines,
  useAlertLines,
  useKiLines,
  useMtLines,
];
