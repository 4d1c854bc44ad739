import type { PriceLine } from "../contract";

/** The order in which lines are drawn, and in which pills of the same price claim their place. */
export const LINE_GROUPS = [
  "draft",
  "risk",
  "alerts",
  "cryptoBreakEvens",
  "cryptoEntries",
  "tranches",
  "ki",
  "cryptoTpsl",
  "liquidations",
  "liqPreview",
  "stopOut",
  "mtPositions",
] as const;
export type LineGroup = (typeof LINE_GROUPS)[number];
export type LineGroups = Partial<Record<LineGroup, readonly PriceLine[]>>;

/** The price axis makes room for these when they move. */
const FITTED: readonly LineGroup[] = ["draft", "risk", "cryptoTpsl", "mtPositions"];

const linesIn = (sources: readonly LineGroups[], groups: readonly LineGroup[]): PriceLine[] =>
  groups.flatMap((group) => sources.flatMap((source) => source[group] ?? []));

export const collectLines = (sources: readonly LineGroups[]): PriceLine[] => linesIn(sources, LINE_GROUPS);

export const fittedPrices = (sources: readonly LineGroups[]): number[] =>
  linesIn(sources, FITTED).map(({ price }) => price);
