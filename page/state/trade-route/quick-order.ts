import { createStore } from "../storage/create-store";

/** What Quick Buy and Quick Sell send when they are pressed now. */
export interface QuickOrder {
  symbol: string;
  /** What the account is called. */
  account: string;
  /** Null while the ticket would send nothing. */
  lots: { buy: number | null; sell: number | null };
}

/** Told by the ticket that carries them out, while it can be seen; null without one. */
export const QuickOrderStore = createStore<{ order: QuickOrder | null }>(() => ({ order: null }));
