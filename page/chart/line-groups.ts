import type { PriceLine } from "./price-line";

/**
 * The order in which the chart draws its lines. If two labels have the same price, the label of the later group usually
 * moves away. Exception: the labels of alerts, unsent orders, calculated prices (such as break-evens) and the AI trader
 * make room for the labels of positions and orders.
 */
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

/** Dims all lines if their data is old, so that nobody takes them for current. */
export function withAge(groups: LineGroups, isOld: boolean): LineGroups {
  if (!isOld) return groups;
  const dim = (lines: readonly PriceLine[]) => lines.map((line) => ({ ...line, dim: true }));
  return Object.fromEntries(Object.entries(groups).map(([group, lines = []]) => [group, dim(lines)]));
}

export interface FittedLevel {
  price: number;
  /**
   * The price axis includes the level if its distance from the visible candles is at most this share of the price range
   * that these candles cover. 1 is the whole range.
   */
  reach: number;
}

/** Returns the levels that the price axis should include in its range. */
export const fittedLevels = (sources: readonly LineGroups[]): FittedLevel[] =>
  FITTED.flatMap(([group, reach]) => linesIn(sources, group).map(({ price }) => ({ price, reach })));

/**
 * The price axis includes levels that are near the visible candles. This table says for each group how far away its
 * levels may be: 0.25 is a quarter of the price range that these candles cover. Levels that the user is setting may be
 * furthest away, because they must be visible. Orders that exist for days must be nearer, because a large price range
 * would make the candles flat.
 */
const FITTED: readonly (readonly [LineGroup, reach: number])[] = [
  ["draft", 1],
  ["risk", 1],
  ["cryptoTpsl", 0.6],
  ["spot", 0.25],
  ["futuresOrders", 0.25],
  ["mtPositions", 0.6],
];
