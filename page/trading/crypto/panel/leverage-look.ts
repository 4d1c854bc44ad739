import type { FuturesAccountMeta } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { readMeta } from "../pair/pair-facts";
import { accountLeverage, hasSameMarginMode } from "./crypto-ticket";

interface UsedLeverage {
  exchange: string;
  pair: string;
  side: "long" | "short";
  /** The account data from which the order's size was calculated. */
  account: Pick<FuturesAccountMeta, "marginMode" | "leverage"> | null;
}

/**
 * Checks that the leverage is still the one from which the order's size was calculated. With another leverage, the
 * typed margin would mean another size. Also checks the margin mode, because the position would be liquidated at
 * another price. Returns the error text, or null if both are unchanged.
 */
export async function leverageFault({ exchange, pair, side, account }: UsedLeverage): Promise<string | null> {
  const used = accountLeverage(account, side);
  try {
    const { futures } = await readMeta(exchange, pair, "futures");
    const now = accountLeverage(futures, side);
    const isSame = used !== null && now !== null && Math.abs(now - used) <= 1e-9;
    if (!isSame) return t("cryptoTrade.err.leverageChanged");
    return hasSameMarginMode(futures, account) ? null : t("trade.ticketChanged");
  } catch {
    return t("cryptoTrade.err.exchangeUnreachable");
  }
}
