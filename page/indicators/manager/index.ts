import type { IndicatorEngine } from "../../chart/overlays";
import { subscribeIndicatorRecompute } from "../engine/recompute";
import { IndicatorManager } from "./indicator-manager";

export const indicatorEngine: IndicatorEngine = {
  create: (chart, candles) => new IndicatorManager(chart, candles),
  onRecompute: subscribeIndicatorRecompute,
};
