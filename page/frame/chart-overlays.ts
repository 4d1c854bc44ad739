import { useFootprintSettings } from "../analytics/footprint/footprint-store";
import type { ChartOverlays } from "../chart/overlays";
import { useIndicators } from "../indicators/indicator-store";
import { useLiqBlasenSettings } from "../indicators/overlays/liq-blasen-store";
import { usePositionenSettings } from "../indicators/overlays/positionen-store";
import { useDruckKerzenEnabled, useZyklusEnabled } from "../indicators/overlays/switch-stores";
import { useZonesSettings } from "../indicators/overlays/zones-store";
import { useProfileOverlaySettings } from "../indicators/profiles/profile-store";
import { VwapAnchorPickStore } from "../indicators/vwap-anchor-pick";

const everyChart = () => import("./every-chart");

/**
 * The buttons, lines and other parts that are added to a chart panel. For a new part, add its files and one row here.
 * Parts that aren't always shown are loaded when they are first shown. An error in one part doesn't affect the others.
 */
export const CHART_OVERLAYS: ChartOverlays = {
  headerSource: [{ id: "positionsFilter", load: async () => (await everyChart()).ChartPositionsFilterButton }],
  headerMargin: [{ id: "futureSpace", load: async () => (await everyChart()).FutureSpaceControl }],
  headerEnd: [{ id: "countdown", load: async () => (await everyChart()).CandleCountdown }],
  headerSwitches: [
    { id: "indicatorPicker", load: async () => (await everyChart()).PickerButton },
    { id: "volumeProfile", load: async () => (await everyChart()).ProfileSwitch },
    { id: "footprint", load: async () => (await everyChart()).FootprintSwitch },
    { id: "zones", load: async () => (await everyChart()).ZonesSwitch },
    { id: "liqBubbles", load: async () => (await everyChart()).LiqBubblesSwitch },
    { id: "largePositions", load: async () => (await everyChart()).LargePositionsSwitch },
    { id: "bitcoinCycle", load: async () => (await everyChart()).BitcoinCycleSwitch },
    { id: "pressureCandles", load: async () => (await everyChart()).PressureCandlesSwitch },
  ],
  legend: [
    {
      id: "indicators",
      useShown: (panelId) => useIndicators(panelId).length > 0,
      load: async () => (await import("../indicators/IndicatorChips")).IndicatorChips,
    },
    {
      id: "footprint",
      useShown: (panelId) => useFootprintSettings(panelId).enabled,
      load: async () => (await import("../analytics/footprint/FootprintLegend")).FootprintLegend,
    },
    {
      id: "bitcoinCycle",
      useShown: useZyklusEnabled,
      load: async () => (await import("../indicators/cycle/BitcoinCycle")).CycleSummary,
    },
  ],
  surface: [
    {
      id: "indicators",
      useShown: (panelId) => useIndicators(panelId).length > 0,
      load: async () => (await import("../indicators/manager/DrawnIndicators")).DrawnIndicators,
    },
    { id: "watermark", load: async () => (await everyChart()).ChartWatermark },
    { id: "contextMenu", load: async () => (await everyChart()).ChartContextMenu },
    { id: "crosshair", load: async () => (await everyChart()).CrosshairSync },
    { id: "rightMargin", load: async () => (await everyChart()).RightMarginHandle },
    {
      id: "volumeProfile",
      useShown: (panelId) => useProfileOverlaySettings(panelId).enabled,
      load: async () => (await import("../indicators/profiles/VolumeProfile")).VolumeProfile,
    },
    {
      id: "zones",
      useShown: (panelId) => useZonesSettings(panelId).enabled,
      load: async () => (await import("../indicators/zones/Zones")).Zones,
    },
    {
      id: "bitcoinCycle",
      useShown: useZyklusEnabled,
      load: async () => (await import("../indicators/cycle/BitcoinCycle")).BitcoinCycle,
    },
    {
      id: "pressureCandles",
      useShown: useDruckKerzenEnabled,
      load: async () => (await import("../indicators/pressure/PressureCandles")).PressureCandles,
    },
    {
      id: "largePositions",
      useShown: (panelId) => usePositionenSettings(panelId).enabled,
      load: async () => (await import("../indicators/positions/LargePositions")).LargePositions,
    },
    {
      id: "footprint",
      useShown: (panelId) => useFootprintSettings(panelId).enabled,
      load: async () => (await import("../analytics/footprint/FootprintOverlay")).FootprintOverlay,
    },
    {
      id: "liqBubbles",
      useShown: (panelId) => useLiqBlasenSettings(panelId).enabled,
      load: async () => (await import("../indicators/bubbles/LiqBubbles")).LiqBubbles,
    },
    {
      id: "indicatorHover",
      useShown: (panelId) => {
        const hasIndicators = useIndicators(panelId).length > 0;
        return usePositionenSettings(panelId).enabled || hasIndicators;
      },
      load: async () => (await import("../indicators/manager/hover/IndicatorHoverTooltip")).IndicatorHoverTooltip,
    },
    {
      id: "vwapAnchorPick",
      useShown: (panelId) => VwapAnchorPickStore(({ aktiv }) => aktiv?.panelId === panelId),
      load: async () => (await import("../indicators/manager/VwapAnchorPick")).VwapAnchorPick,
    },
    // Keep these two before the price lines. The labels of the price lines are then on top, so that the user can always
    // reach a stop.
    { id: "formations", load: async () => (await everyChart()).Formations },
    { id: "whales", load: async () => (await everyChart()).WhaleTradeMarkers },
    { id: "priceLines", load: async () => (await everyChart()).ChartPriceLines },
    { id: "metatrader", load: async () => (await everyChart()).MtLines },
    { id: "ticket", load: async () => (await everyChart()).OrderLines },
    { id: "ki", load: async () => (await everyChart()).KiLines },
    { id: "exchangePositions", load: async () => (await everyChart()).ExchangePositionLines },
    { id: "spotOrders", load: async () => (await everyChart()).SpotOrderLines },
    { id: "entryMarkers", load: async () => (await everyChart()).EntryMarkers },
    { id: "drawings", load: async () => (await everyChart()).DrawingLayer },
    { id: "chartTrading", load: async () => (await everyChart()).ChartTrading },
  ],
  dialogs: [
    { id: "settings", load: async () => (await import("../chart/settings/ChartSettingsDialog")).ChartSettingsDialog },
    {
      id: "indicatorPicker",
      load: async () => (await import("../indicators/picker/IndicatorPickerDialog")).IndicatorPickerDialog,
    },
    {
      id: "indicatorSettings",
      load: async () => (await import("../indicators/settings/IndicatorSettingsDialog")).IndicatorSettingsDialog,
    },
  ],
};
