import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import { createStore } from "../../state/storage/create-store";
import type { LinkGroup } from "../../state/types";

/** The market that a crypto trade panel trades on; charts of the same connection follow it. */
export interface TradePanelMarket {
  panelId: string;
  userId: string;
  connectionId: string;
  group: LinkGroup;
  market: CryptoMarket;
}

interface TradePanelMarkets {
  entries: readonly (TradePanelMarket & { token: symbol })[];
  /** Replaces the panel's entry; the answer removes exactly this one. */
  register(entry: TradePanelMarket): () => void;
}

export const useTradePanelMarketRegistry = createStore<TradePanelMarkets>((set) => ({
  entries: [],
  register: (entry) => {
    const token = Symbol(entry.panelId);
    set(({ entries }) => ({
      entries: [...entries.filter(({ panelId }) => panelId !== entry.panelId), { ...entry, token }],
    }));
    return () =>
      set((state) =>
        state.entries.some((other) => other.token === token)
          ? { entries: state.entries.filter((other) => other.token !== token) }
          : state,
      );
  },
}));
