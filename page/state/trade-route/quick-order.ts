import { createStore } from "../storage/create-store";

/** What the Quick Buy and Quick Sell buttons would send if they were pressed now. */
export interface QuickOrder {
  symbol: string;
  /** The account's display name, not its id. */
  account: string;
  /** Null for a side on which the ticket would send nothing. */
  lots: { buy: number | null; sell: number | null };
}

/** Set by the visible ticket that carries out quick orders. Null when there is no such ticket. */
export const QuickOrderStore = createStore<{ order: QuickOrder | null }>(() => ({ order: null }));
