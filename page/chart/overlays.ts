import { type ComponentType, createContext, useContext } from "react";
import type { ChartDialogId, ChartOverlayProps } from "./contract";

/** An overlay: a component that any chart panel can show, for example on the chart or in the header. */
export interface ChartSlot {
  id: string;
  /** Loads the component. Called when a chart shows the overlay for the first time. */
  load: () => Promise<ComponentType<ChartOverlayProps>>;
  /**
   * A hook that returns true if the panel shows the overlay. Default: always. When the overlay is unmounted, it must
   * remove everything that it has drawn.
   */
  useShown?: (panelId: string) => boolean;
}

export interface ChartDialogProps extends ChartOverlayProps {
  open: boolean;
  /** The `subject` that was passed to `openDialog`, such as the id of an indicator. */
  subject: string | undefined;
  onClose(): void;
}

/** A dialog of a chart panel. It is mounted when it is opened for the first time, and then stays mounted. */
export interface ChartDialogSlot {
  id: ChartDialogId;
  load: () => Promise<ComponentType<ChartDialogProps>>;
}

export type ChartPlace =
  /** In the header, after the choice of the price source. */
  | "headerSource"
  /** In the header, between the buttons for the right margin and for automatic scrolling. */
  | "headerMargin"
  /** In the header: buttons that switch an overlay on or off, some with a menu. */
  | "headerSwitches"
  /** At the right end of the header, before the text that says how current the prices are. */
  | "headerEnd"
  /** On the chart itself. The first overlay is at the bottom, the last one on top. */
  | "surface"
  /** In the row below the chart. */
  | "legend";

/** The overlays for each place of a chart panel, in the order in which they are shown. */
export type ChartOverlays = Readonly<Partial<Record<ChartPlace, readonly ChartSlot[]>>> & {
  readonly dialogs?: readonly ChartDialogSlot[];
};

/** Provides the terminal's table of overlays. Without this context, a chart shows only its candles. */
export const ChartOverlaysContext = createContext<ChartOverlays>({});

export const useChartOverlays = () => useContext(ChartOverlaysContext);
