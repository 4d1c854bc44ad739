import type { CryptoPosition, CryptoSymbolRule } from "../state/server/crypto-types";
import { createStore, type Store } from "../state/storage/create-store";
import type { LineGroups } from "./line-groups";

/** Levels that another room has on the chart. They share one set of pills, so that none covers another. */
export interface ShownLines {
  lines: LineGroups;
  /** A pill of any source is being dragged, or no longer. */
  onDraggingChange?(dragging: boolean): void;
}

/**
 * What is known of the chart's pair at its exchange. One overlay reads each field from the exchange and writes it here;
 * all others take it from here, so that the lines, pills and dialogs of one chart never disagree.
 */
export interface ChartExchangeRecord {
  readonly exchangeId: string | null;
  readonly pair: string | null;
  /** The open futures positions. Null: not known, or no longer; only the exchange itself says that there are none. */
  positions: readonly CryptoPosition[] | null;
  /** The decimals, steps and limits of futures orders. */
  rule: CryptoSymbolRule | null;
  /** By the overlay that shows them: see `useShownLines`. */
  lines: Readonly<Record<string, ShownLines>>;
}

/** Another pair gets another record: an answer that comes too late for the old one changes nothing on the chart. */
export const createExchangeRecord = (exchangeId: string | null, pair: string | null): Store<ChartExchangeRecord> =>
  createStore(() => ({ exchangeId, pair, positions: null, rule: null, lines: {} }));
