import type { ComponentType } from "react";
import type { ChartIndicators, ChartOverlayProps } from "./contract";
import type { ChartApi } from "./kit";

/** The places on a chart for what other rooms draw there, from the bottom to the top. */
export const OVERLAY_SLOTS = [
  "watermark",
  "volumeProfile",
  "crosshairSync",
  "indicatorTooltip",
  "footprint",
  "zones",
  "zyklus",
  "druckKerzen",
  "positionen",
  "liqBlasen",
  "drawings",
  "formations",
  "whaleMarkers",
  "cryptoLevels",
  "einstiegMarkers",
  "rightMargin",
  "liquidationChips",
  "chartTrading",
  "priceLines",
  "positionTpsl",
  "vwapAnchor",
] as const;
export type OverlaySlot = (typeof OVERLAY_SLOTS)[number];

export interface ChartOverlay {
  /** The overlay's code is loaded when a chart first shows it. */
  load: () => Promise<ComponentType<ChartOverlayProps>>;
  /** A hook that says whether the panel shows it; always when absent. */
  useShown?: (panelId: string) => boolean;
}

const overlays = new Map<OverlaySlot, ChartOverlay>();

/** Called once per slot, before the first chart is shown. */
export function registerChartOverlay(slot: OverlaySlot, overlay: ChartOverlay): void {
  overlays.set(slot, overlay);
}

export const chartOverlay = (slot: OverlaySlot): ChartOverlay | undefined => overlays.get(slot);

/** The indicators' part in a chart. */
export interface IndicatorEngine {
  create: (chart: ChartApi) => ChartIndicators;
  /** Hears when data that an indicator loads by itself has come. */
  onRecompute: (listener: () => void) => () => void;
}

let engine: IndicatorEngine | undefined;

export function registerIndicatorEngine(indicators: IndicatorEngine): void {
  engine = indicators;
}

export const indicatorEngine = (): IndicatorEngine | undefined => engine;
