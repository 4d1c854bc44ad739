// This file exports everything that a chart always shows. Import these parts from here: if each part were imported
// separately, the build would create two dozen small files, which would slow down the start.

export { FootprintSwitch } from "../analytics/footprint/FootprintSwitch";
export { ChartPanel } from "../chart/ChartPanel";
export { ChartContextMenu } from "../chart/context-menu/ChartContextMenu";
export { CrosshairSync } from "../chart/crosshair/CrosshairSync";
export { DrawingLayer } from "../chart/drawings/layer/DrawingLayer";
export { ChartPriceLines } from "../chart/price-lines/ChartPriceLines";
export { ChartWatermark } from "../chart/watermark/ChartWatermark";
export { CandleCountdown } from "../chart/widgets/CandleCountdown";
export { ChartPositionsFilterButton } from "../chart/widgets/ChartPositionsFilterButton";
export { FutureSpaceControl } from "../chart/widgets/FutureSpaceControl";
export { RightMarginHandle } from "../chart/widgets/RightMarginHandle";
export { LiqBubblesSwitch } from "../indicators/bubbles/LiqBubblesSwitch";
export { BitcoinCycleSwitch } from "../indicators/cycle/BitcoinCycleSwitch";
export { Formations } from "../indicators/formations/Formations";
export { PickerButton } from "../indicators/picker/PickerButton";
export { LargePositionsSwitch } from "../indicators/positions/LargePositionsSwitch";
export { PressureCandlesSwitch } from "../indicators/pressure/PressureCandlesSwitch";
export { ProfileSwitch } from "../indicators/profiles/ProfileSwitch";
export { ZonesSwitch } from "../indicators/zones/ZonesSwitch";
export { KiLines } from "../info/ki/KiLines";
export { WhaleTradeMarkers } from "../info/whale/chart/WhaleTradeMarkers";
export { EntryMarkers } from "../trading/chart-lines/entries/EntryMarkers";
export { MtLines } from "../trading/chart-lines/metatrader/MtLines";
export { OrderLines } from "../trading/chart-lines/metatrader/OrderLines";
export { ExchangePositionLines } from "../trading/chart-lines/positions/ExchangePositionLines";
export { SpotOrderLines } from "../trading/chart-lines/spot/SpotOrderLines";
export { ChartTrading } from "../trading/chart-trading/ChartTrading";
