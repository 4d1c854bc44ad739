import type { CryptoPosition, CryptoSymbolRule } from "../state/server/crypto-types";
import { createStore, type Store } from "../state/storage/create-store";
import type { LineGroups } from "./line-groups";

/**
 * Price lines that an overlay shows on the chart. The chart places the labels of all overlays so that none covers
 * another.
 */
export interface ShownLines {
  lines: LineGroups;
  /** Called when the user starts or stops dragging a price line, including the lines of other overlays. */
  onDraggingChange?(dragging: boolean): void;
}

/**
 * Facts about the chart's trading pair at its exchange. For each field, one overlay requests the data and stores it
 * here. All other overlays read it from here, so the lines, labels and dialogs of a chart never contradict each other.
 */
export interface ChartExchangeRecord {
  readonly exchangeId: string | null;
  readonly pair: string | null;
  /**
   * The open futures positions. Null if unknown or outdated. An empty list means that the exchange has reported none.
   */
  positions: readonly CryptoPosition[] | null;
  /** The decimals, steps and limits of futures orders. */
  rule: CryptoSymbolRule | null;
  /** The price lines of each overlay, by the overlay's name. See `useShownLines`. */
  lines: Readonly<Record<string, ShownLines>>;
}

/** Creates an empty record. Every pair needs a new record, so late answers for the old pair can't change the chart. */
export const createExchangeRecord = (exchangeId: string | null, pair: string | null): Store<ChartExchangeRecord> =>
  createStore(() => ({ exchangeId, pair, positions: null, rule: null, lines: {} }));
