import type { PositionSection } from "../positions/open/sections";

/** What the positions panel shows below the MetaTrader accounts, in this order. */
export const POSITION_SECTIONS: readonly PositionSection[] = [
  {
    id: "exchanges",
    load: async () => (await import("../trading/open-positions/CryptoPositionsSections")).CryptoPositionsSections,
  },
  { id: "ai-trader", load: async () => (await import("../info/ki/AiTraderPositions")).AiTraderPositions },
];
