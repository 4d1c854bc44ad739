import { fetchPairQuote } from "../../../feeds/rest/quotes";
import { isPositive } from "../../../state/numbers";
import { soonOrFailed } from "../../../state/server/api-client";
import type { CryptoPosition, CryptoPositionsReply } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { plainNumber } from "../../../ui/decimal";
import { allPositions, isOpenedWith } from "../positions/position-figures";
import { readCryptoPositions } from "../positions/positions-feed";

type MeantPosition = Pick<CryptoPosition, "holdSide" | "cTime">;

export interface AskedTrigger {
  exchange: string;
  /** The exchange's name for the pair. */
  symbol: string;
  trigger: number;
  /** True if the price must rise to reach the trigger. */
  waitsForRise: boolean;
  /** The position that the order closes. Undefined for an order that opens a position. */
  closes?: MeantPosition | undefined;
}

export interface TriggerFault {
  text: string;
  /** Set if the price has already passed the trigger, so that this trigger can't be used any more. */
  isPassed?: true;
}

/**
 * Checks an order with a trigger just before it is sent. If the price has already passed the trigger of a stop, the
 * exchange would wait for the price to come back, and the position would have no protection. Returns why the order must
 * not be sent, or null.
 */
export async function triggerFault(asked: AskedTrigger): Promise<TriggerFault | null> {
  const { exchange, symbol, trigger, waitsForRise, closes } = asked;
  const [account, quote] = await Promise.all([
    soonOrFailed(readCryptoPositions(exchange), LIMIT_MS).catch(() => null),
    soonOrFailed(fetchPairQuote(symbol, "futures"), LIMIT_MS).catch(() => null),
  ]);
  // If the position was closed meanwhile, the stop would wait and close the next position of this side.
  if (closes && isGone(closes, symbol, account)) return { text: t("cryptoTrade.err.closePositionChanged") };
  // The account's mark price is the exchange's own, but can be seconds old. Bitget's public price is current, but can
  // differ a little at other exchanges. So the price must not have passed the trigger according to either of them.
  const mark = account?.futures?.positions.find((position) => position.symbol === symbol)?.markPrice;
  const quoted = quote && (quote.bid + quote.ask) / 2;
  const isOtherCoin = isPositive(mark) && isPositive(quoted) && Math.abs(quoted / mark - 1) > OTHER_COIN_SHARE;
  const prices = [mark, isOtherCoin ? null : quoted].filter(isPositive);
  if (prices.length === 0) return { text: t("trade.priceWaiting") };
  const passed = prices.find((price) => !isAhead(trigger, waitsForRise, price));
  return passed === undefined ? null : { text: passedText(trigger, passed), isPassed: true };
}

/** Returns true if the position is certainly closed. While the positions aren't known, returns false. */
const isGone = (position: MeantPosition, symbol: string, account: CryptoPositionsReply | null): boolean =>
  allPositions(account)?.every(
    (one) => one.symbol !== symbol || one.holdSide !== position.holdSide || !isOpenedWith(one, position),
  ) ?? false;

export const isAhead = (trigger: number, waitsForRise: boolean, price: number): boolean =>
  waitsForRise ? trigger > price : trigger < price;

export const passedText = (trigger: number, price: number): string =>
  t("cryptoTrade.err.triggerPassed", { trigger: plainNumber(trigger), price: plainNumber(price) });

const LIMIT_MS = 2000;

/**
 * Another coin can have the same name at Bitget. So if Bitget's price differs from the exchange's by more than this
 * share, it isn't the price of the position's coin.
 */
const OTHER_COIN_SHARE = 0.2;
