import type { FuturesAccountMeta } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { readMeta } from "../pair/pair-facts";
import { accountLeverage } from "./crypto-ticket";

interface UsedLeverage {
  exchange: string;
  pair: string;
  side: "long" | "short";
  /** With whose leverage the order was sized. */
  account: Pick<FuturesAccountMeta, "marginMode" | "leverage"> | null;
}

/** A margin in USD was multiplied by the leverage that was known: with another one it is another order. Null when it holds. */
export async function leverageFault({ exchange, pair, side, account }: UsedLeverage): Promise<string | null> {
  const used = accountLeverage(account, side);
  try {
    const { futures } = await readMeta(exchange, pair, "futures");
    const now = accountLeverage(futures, side);
    const isSame = used !== null && now !== null && Math.abs(now - used) <= 1e-9;
    return isSame ? null : t("cryptoTrade.err.leverageChanged");
  } catch {
    return t("cryptoTrade.err.exchangeUnreachable");
  }
}
