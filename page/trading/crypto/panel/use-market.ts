import { useState } from "react";
import type { CryptoMarket } from "../../../state/accounts/symbols/crypto-catalogue";
import { loadMarket, saveMarket } from "./crypto-form";

/** The market that the panel traded last; without a storage it holds as long as the panel. */
export function useMarket(panelId: string): [CryptoMarket, (market: CryptoMarket) => void] {
  const [market, setMarket] = useState(() => loadMarket(panelId));
  return [
    market,
    (next) => {
      saveMarket(panelId, next);
      setMarket(next);
    },
  ];
}
