import { useFootprintSettings } from "../analytics/footprint/footprint-store";
import type { ChartOverlays } from "../chart/overlays";
import { useIndicators } from "../indicators/indicator-store";
import { useLiqBlasenSettings } from "../indicators/overlays/liq-blasen-store";
import { usePositionenSettings } from "../indicators/overlays/positionen-store";
import { useDruckKerzenEnabled, useZyklusEnabled } from "../indicators/overlays/switch-stores";
import { useZonesSettings } from "../indicators/overlays/zones-store";
import { useProfileOverlaySettings } from "../indicators/profiles/profile-store";
import { VwapAnchorPickStore } from "../indicators/vwap-anchor-pick";

/**
 * What hangs in every chart panel: a new piece adds its files and one row in its place. Each is loaded when a chart first
 * shows it, and what fails costs only itself.
 */
export const CHART_OVERLAYS: ChartOverlays = {
  headerSource: [
    {
      id: "positionsFilter",
      load: async () => (await import("../chart/widgets/ChartPositionsFilterButton")).ChartPositionsFilterButton,
    },
  ],
  headerMargin: [
    {
      id: "futureSpace",
      load: async () => (await import("../chart/widgets/FutureSpaceControl")).FutureSpaceControl,
    },
  ],
  headerEnd: [
    { id: "countdown", load: async () => (await import("../chart/widgets/CandleCountdown")).CandleCountdown },
  ],
  headerSwitches: [
    { id: "indicatorPicker", load: async () => (await import("../indicators/picker/PickerButton")).PickerButton },
    {
      id: "footprint",
      load: async () => (await import("../analytics/footprint/FootprintSwitch")).FootprintSwitch,
    },
    { id: "volumeProfile", load: async () => (await import("../indicators/profiles/ProfileSwitch")).ProfileSwitch },
    { id: "zones", load: async () => (await import("../indicators/zones/ZonesSwitch")).ZonesSwitch },
    { id: "liqBubbles", load: async () => (await import("../indicators/bubbles/LiqBubblesSwitch")).LiqBubblesSwitch },
    {
      id: "largePositions",
      load: async () => (await import("../indicators/positions/LargePositionsSwitch")).LargePositionsSwitch,
    },
    {
      id: "bitcoinCycle",
      load: async () => (await import("../indicators/cycle/BitcoinCycleSwitch")).BitcoinCycleSwitch,
    },
    {
      id: "pressureCandles",
      load: async () => (await import("../indicators/pressure/PressureCandlesSwitch")).PressureCandlesSwitch,
    },
  ],
  surface: [
    { id: "watermark", load: async () => (await import("../chart/watermark/ChartWatermark")).ChartWatermark },
    { id: "contextMenu", load: async () => (await import("../chart/context-menu/ChartContextMenu")).ChartContextMenu },
    { id: "crosshair", load: async () => (await import("../chart/crosshair/CrosshairSync")).CrosshairSync },
    {
      id: "rightMargin",
      load: async () => (await import("../chart/widgets/RightMarginHandle")).RightMarginHandle,
    },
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
    // Below the pills of the price lines: a stop must always be in reach.
    { id: "formations", load: async () => (await import("../indicators/formations/Formations")).Formations },
    { id: "whales", load: async () => (await import("../info/whale/chart/WhaleTradeMarkers")).WhaleTradeMarkers },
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
    { id: "drawings", load: async () => (await import("../chart/drawings/layer/DrawingLayer")).DrawingLayer },
    { id: "chartTrading", load: async () => (await import("../trading/chart-trading/ChartTrading")).ChartTrading },
  ],
  indicators: async () => (await import("../indicators/manager")).indicatorEngine,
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
