import type { CryptoSpotOrderRequest, CryptoSymbolRule } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { type OrderCheck, validateSpotOrder } from "../order-rules";
import { nameOfCommand } from "../sending/exchange-commands";
import type { CloseAsker } from "./close-position";
import { placeOrder } from "./place-order";

interface Sale {
  symbol: string;
  /** The number of coins. */
  size: string;
  /** The limit price. Without it, the coins are sold at the market price. */
  price?: string;
}

/**
 * Checks a sale of coins. A market sale is possible even without the pair's rules: the number of coins is then sent
 * unchecked, and the exchange rejects it if necessary.
 */
export function saleTerms(sale: Sale, rule: CryptoSymbolRule | null): OrderCheck<CryptoSpotOrderRequest> {
  const isLimit = sale.price !== undefined;
  const order = { ...sale, side: "sell", orderType: isLimit ? "limit" : "market" } as const;
  if (rule) return validateSpotOrder({ ...order, rule });
  return isLimit ? { ok: false, errorKey: "symbolStatusUnknown" } : { ok: true, body: { market: "spot", ...order } };
}

/** Sells the coins that the user has confirmed, even if the price has changed since. */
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
