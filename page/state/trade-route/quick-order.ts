import { createStore } from "../storage/create-store";

/** What the Quick Buy and Quick Sell buttons would send if they were pressed now. */
export interface QuickOrder {
  symbol: string;
  /** The account's display name, not its id. */
  account: string;
  /** How many lots each button would buy or sell. Null if pressing the button would send no order. */
  lots: { buy: number | null; sell: number | null };
}

/** The order that Quick Buy and Quick Sell would send. Null if no order ticket for such orders is visible. */
export const QuickOrderStore = createStore<{ order: QuickOrder | null }>(() => ({ order: null }));
