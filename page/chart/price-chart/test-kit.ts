import { vi } from "vitest";
import { chartColours } from "../../state/theme/theme-colors";
import { DARK_THEME } from "../../state/theme/theme-palettes";
import type { Connection } from "../../state/types";
import { fullDesign, hexToRgba } from "../chart-look";
import type { ChartStyle } from "./chart-style";

const colours = chartColours("dark", DARK_THEME);
const design = fullDesign({}, colours, true);
export const TEST_STYLE: ChartStyle = { design, colours, fontSize: 12, language: "de", overlayOpacity: 0.3 };

export const account: Connection = {
  id: "c",
  platform: "mt5",
  label: "Demo",
  broker: "Demo",
  state: "connected",
  enabled: true,
  local: true,
};

/** The chart kit draws and reads colours through the browser, which is not there in a test. */
export function letChartsRun(): void {
  const context = new Proxy({}, { get: (_, name) => () => (name === "measureText" ? { width: 10 } : undefined) });
  vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockImplementation((() => context) as never);
  const read = window.getComputedStyle.bind(window);
  vi.spyOn(window, "getComputedStyle").mockImplementation((element) => {
    const { color } = (element as HTMLElement).style;
    return color ? ({ color: hexToRgba(color, 1) } as CSSStyleDeclaration) : read(element);
  });
}
