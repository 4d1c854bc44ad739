import type { CryptoPosition, CryptoSymbolRule } from "../state/server/crypto-types";
import { createStore, type Store } from "../state/storage/create-store";

/** An order or a level that is being prepared on the chart and isn't at the exchange yet. */
export interface ChartDraft {
  kind: "open" | "close" | "sl" | "tp";
  side: "long" | "short";
  price: number;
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
  /** By the overlay's own name for each. */
  drafts: Readonly<Record<string, ChartDraft>>;
}

/** Another pair gets another record: an answer that comes too late for the old one changes nothing on the chart. */
export const createExchangeRecord = (exchangeId: string | null, pair: string | null): Store<ChartExchangeRecord> =>
  createStore(() => ({ exchangeId, pair, positions: null, rule: null, drafts: {} }));
