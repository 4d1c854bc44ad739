import { useMemo } from "react";
import { type Drawing, drawingVisibleInPanel } from "../../../chart/drawings/drawing";
import { DrawingsStore } from "../../../chart/drawings/drawings-store";
import type { LinkGroup } from "../../../state/types";
import { LINK_GROUP_COLOURS, SymbolGroupStore } from "../../../state/workspace/symbol-groups-store";

/** A panel with volume profiles. It shares its drawings with the charts of the same symbol and link group. */
export interface PanelPlace {
  panelId: string;
  symbol: string;
  group: LinkGroup;
}

/** Returns the horizontal lines and rectangles that the charts of the panel's link group show. */
export function useChartLevels({ panelId, symbol }: PanelPlace): readonly Drawing[] {
  const drawings = DrawingsStore((state) => state.drawings);
  const groups = SymbolGroupStore((state) => state.panelGroups);
  return useMemo(
    () =>
      drawings.filter(
        (drawing) =>
          (drawing.type === "horizontal" || drawing.type === "rectangle") &&
          drawingVisibleInPanel(drawing, panelId, symbol, groups),
      ),
    [drawings, groups, panelId, symbol],
  );
}

const UNGROUPED = "#a78bfa";
const styleOf = ({ panelId, symbol, group }: PanelPlace) => ({
  panelId,
  symbol,
  color: group === "none" ? UNGROUPED : LINK_GROUP_COLOURS[group],
  sync: true,
});

/** Draws a horizontal line in the charts of the panel's link group. `time` is in seconds. */
export function sendLineToCharts(place: PanelPlace, price: number, time: number): void {
  const look = { width: 1.5, lineStyle: "dashed" } as const;
  DrawingsStore.getState().addDrawing({ ...styleOf(place), type: "horizontal", points: [{ time, price }], ...look });
}

export interface Corner {
  preis: number;
  von: number;
  bis: number;
}

/**
 * Draws a rectangle in the charts of the panel's link group. `first` is the corner that the user clicked first, with
 * the start and end time of the rectangle. `price` is the price of the opposite corner.
 */
export function sendRangeToCharts(place: PanelPlace, first: Corner, price: number): void {
  const style = styleOf(place);
  DrawingsStore.getState().addDrawing({
    ...style,
    type: "rectangle",
    points: [
      { time: first.von, price: Math.max(first.preis, price) },
      { time: first.bis, price: Math.min(first.preis, price) },
    ],
    width: 1,
    lineStyle: "solid",
    fillColor: style.color,
    fillOpacity: 0.12,
  });
}
