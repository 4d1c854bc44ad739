import type { ChartOverlays } from "../chart/overlays";

/**
 * What hangs in every chart panel: a new piece adds its files and one row in its place. Each is loaded when a chart first
 * shows it, and what fails costs only itself.
 */
export const CHART_OVERLAYS: ChartOverlays = {
  surface: [
    { id: "priceLines", load: async () => (await import("../chart/price-lines/ChartPriceLines")).ChartPriceLines },
    {
      id: "exchangePositions",
      load: async () => (await import("../trading/chart-lines/positions/ExchangePositionLines")).ExchangePositionLines,
    },
    { id: "spotOrders", load: async () => (await import("../trading/chart-lines/spot/SpotOrderLines")).SpotOrderLines },
    {
      id: "entryMarkers",
      load: async () => (await import("../trading/chart-lines/entries/EntryMarkers")).EntryMarkers,
    },
    { id: "chartTrading", load: async () => (await import("../trading/chart-trading/ChartTrading")).ChartTrading },
  ],
};
