import { vi } from "vitest";
import { chartColours } from "../../state/theme/theme-colors";
import { DARK_THEME } from "../../state/theme/theme-palettes";
import type { Connection } from "../../state/types";
import { fullDesign, hexToRgba } from "../chart-look";
import type { ChartStyle } from "./chart-style";
import { PriceChart } from "./price-chart";

const colours = chartColours("dark", DARK_THEME);
const design = fullDesign({}, colours, true);
export const TEST_STYLE: ChartStyle = { design, colours, fontSize: 12, language: "de", overlayOpacity: 0.3 };

/** Creates a candle chart with a fixed size, because elements have no size in the test environment. */
export function openTestChart({ width = 600, timeframe = "M1" } = {}): PriceChart {
  const shape = { kind: "candles", overlay: "off", timeframe, calendar: false } as const;
  const chart = new PriceChart(document.body.appendChild(document.createElement("div")), shape, TEST_STYLE, 12, 80);
  chart.kit.applyOptions({ autoSize: false });
  chart.kit.resize(width, 400, true);
  return chart;
}

export const account: Connection = {
  id: "c",
  platform: "mt5",
  label: "Demo",
  broker: "Demo",
  state: "connected",
  enabled: true,
  local: true,
};

/**
 * Replaces the browser functions with which the chart library draws and reads colours. The test environment lacks them.
 */
export function letChartsRun(): void {
  const context = new Proxy({}, { get: (_, name) => () => (name === "measureText" ? { width: 10 } : undefined) });
  vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockImplementation((() => context) as never);
  const read = window.getComputedStyle.bind(window);
  vi.spyOn(window, "getComputedStyle").mockImplementation((element) => {
    const { color } = (element as HTMLElement).style;
    return color ? ({ color: hexToRgba(color, 1) } as CSSStyleDeclaration) : read(element);
  });
}
