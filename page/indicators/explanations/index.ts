import { AVERAGES } from "./averages";
import type { Explanations } from "./explanation";
import { OSCILLATORS } from "./oscillators";
import { TREND } from "./trend";
import { VOLATILITY_AND_VOLUME } from "./volume";

export const INDICATOR_EXPLANATIONS: Explanations = { ...AVERAGES, ...TREND, ...OSCILLATORS, ...VOLATILITY_AND_VOLUME };
