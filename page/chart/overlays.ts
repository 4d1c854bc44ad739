import { type ComponentType, createContext, useContext } from "react";
import type { ChartDialogId, ChartOverlayProps } from "./contract";

/** A piece that another room, or the chart itself, hangs into every chart panel. */
export interface ChartSlot {
  id: string;
  /** Its code is loaded when a chart first shows it. */
  load: () => Promise<ComponentType<ChartOverlayProps>>;
  /** A hook that says whether the panel shows it; always when absent. Unmounted, it takes off all that it drew. */
  useShown?: (panelId: string) => boolean;
}

export interface ChartDialogProps extends ChartOverlayProps {
  open: boolean;
  /** What `openDialog` named, such as the id of an indicator. */
  subject: string | undefined;
  onClose(): void;
}

/** Mounted when it is first opened, and kept. */
export interface ChartDialogSlot {
  id: ChartDialogId;
  load: () => Promise<ComponentType<ChartDialogProps>>;
}

export type ChartPlace =
  /** In the header, behind the choice of the prices' source. */
  | "headerSource"
  /** Between the switches of the right margin and of the automatic scrolling. */
  | "headerMargin"
  /** Buttons that switch something on, with their menus. */
  | "headerSwitches"
  /** At the right end, before the state of the prices. */
  | "headerEnd"
  /** On the chart itself, from the bottom to the top. */
  | "surface"
  /** Chips in the row below the chart. */
  | "legend";

/** What hangs in each place, in the order in which it is shown. */
export type ChartOverlays = Readonly<Partial<Record<ChartPlace, readonly ChartSlot[]>>> & {
  readonly dialogs?: readonly ChartDialogSlot[];
};

/** The terminal's table of them. A chart without it shows its candles alone. */
export const ChartOverlaysContext = createContext<ChartOverlays>({});

export const useChartOverlays = () => useContext(ChartOverlaysContext);
