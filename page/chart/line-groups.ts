import type { PriceLine } from "./price-line";

/** The order in which lines are drawn, and in which pills of the same price claim their place. */
const LINE_GROUPS = [
  "draft",
  "risk",
  "alerts",
  "cryptoBreakEvens",
  "cryptoEntries",
  "tranches",
  "ki",
  "cryptoTpsl",
  "spot",
  "futuresOrders",
  "liquidations",
  "liqPreview",
  "stopOut",
  "mtPositions",
] as const;
export type LineGroup = (typeof LINE_GROUPS)[number];
export type LineGroups = Partial<Record<LineGroup, readonly PriceLine[]>>;

const linesIn = (sources: readonly LineGroups[], group: LineGroup): readonly PriceLine[] =>
  sources.flatMap((source) => source[group] ?? []);

export const collectLines = (sources: readonly LineGroups[]): PriceLine[] =>
  LINE_GROUPS.flatMap((group) => linesIn(sources, group));

/** What was told some time ago is never drawn as if it were of now. */
export function withAge(groups: LineGroups, isOld: boolean): LineGroups {
  if (!isOld) return groups;
  const dim = (lines: readonly PriceLine[]) => lines.map((line) => ({ ...line, dim: true }));
  return Object.fromEntries(Object.entries(groups).map(([group, lines = []]) => [group, dim(lines)]));
}

export interface FittedLevel {
  price: number;
  /** How far outside the candles it may lie to be shown, in heights of theirs. */
  reach: number;
}

/** The levels that the price axis makes room for when they move. */
export const fittedLevels = (sources: readonly LineGroups[]): FittedLevel[] =>
  FITTED.flatMap(([group, reach]) => linesIn(sources, group).map(({ price }) => ({ price, reach })));

/** Who sets a level must see it; one that lies there for days must not press the candles flat. */
const FITTED: readonly (readonly [LineGroup, reach: number])[] = [
  ["draft", 1],
  ["risk", 1],
  ["cryptoTpsl", 0.6],
  ["spot", 0.25],
  ["futuresOrders", 0.25],
  ["mtPositions", 0.6],
];
