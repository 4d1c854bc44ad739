import type { CryptoSpotOrderRequest, CryptoSymbolRule } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { type OrderCheck, validateSpotOrder } from "../order-rules";
import { nameOfCommand } from "../sending/exchange-commands";
import type { CloseAsker } from "./close-position";
import { placeOrder } from "./place-order";

interface Sale {
  symbol: string;
  /** Coins. */
  size: string;
  /** At the market price without it. */
  price?: string;
}

/** Whoever sells at the market needs no rule: the coins are offered as they were typed, and the exchange refuses what it doesn't take. */
export function saleTerms(sale: Sale, rule: CryptoSymbolRule | null): OrderCheck<CryptoSpotOrderRequest> {
  const isLimit = sale.price !== undefined;
  const order = { ...sale, side: "sell", orderType: isLimit ? "limit" : "market" } as const;
  if (rule) return validateSpotOrder({ ...order, rule });
  return isLimit ? { ok: false, errorKey: "symbolStatusUnknown" } : { ok: true, body: { market: "spot", ...order } };
}

/** Sells what was pressed for, whatever the price has done since. */
export function sellCoins(
  request: CryptoSpotOrderRequest & { exchange: string },
  asker: Omit<CloseAsker, "onLeave">,
  isWanted = false,
): void {
  const { panelId, gates } = asker;
  gates.withCommunityAck(() => {
    const command = { kind: "order", request: { ...request, ...gates.communityFlag() } } as const;
    void placeOrder(
      { ok: true, body: command },
      {
        panelId,
        isWanted,
        onWanted: () => sellCoins(request, asker, true),
        done: () => `${nameOfCommand(command)}: ${t("cryptoTrade.orderPlaced")}`,
      },
    );
  });
}
