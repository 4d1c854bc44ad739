/*
 * Keeps the market, unit and exchange chosen for the order-flow panels in one persisted store, and
 * checks stored values before they are used.
 */
import { isRecord } from "../../../src/page-api/is-record";
import type { FeedExchange } from "../../feeds/streams/subscribe";
import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import { createPersistedStore } from "../../state/storage/create-store";
import { ORDER_FLOW_EXCHANGES } from "./orderflow-source";

export type OrderflowUnit = "usd" | "coin";

interface OrderflowState {
  marketType: CryptoMarket;
  unit: OrderflowUnit;
  /** The exchange that the user chose in the toolbar. Null means the exchange where the user has an account. */
  sourceOverride: FeedExchange | null;
  setMarketType(marketType: CryptoMarket): void;
  setUnit(unit: OrderflowUnit): void;
  setSourceOverride(exchange: FeedExchange | null): void;
}

/** The settings that all order-flow panels share. */
export const OrderflowStore = createPersistedStore<OrderflowState>(
  {
    key: "brantel-orderflow-v1",
    // Stored data may have any shape, so each setting is compared with its known values. For
    // example, a stored unit of "btc" becomes "usd", and an exchange without a feed becomes null.
    merge: (stored, initial) => {
      const given = isRecord(stored) ? stored : {};
      // `initial` comes first because it brings the setters, which the checked settings below
      // don't replace.
      return {
        ...initial,
        marketType: given.marketType === "spot" ? "spot" : "futures",
        unit: given.unit === "coin" ? "coin" : "usd",
        sourceOverride: ORDER_FLOW_EXCHANGES.find((exchange) => exchange === given.sourceOverride) ?? null,
      };
    },
  },
  (set) => ({
    marketType: "futures",
    unit: "usd",
    sourceOverride: null,
    setMarketType: (marketType) => set({ marketType }),
    setUnit: (unit) => set({ unit }),
    setSourceOverride: (sourceOverride) => set({ sourceOverride }),
  }),
);
