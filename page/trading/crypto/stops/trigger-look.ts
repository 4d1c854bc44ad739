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
  /** The exchange's pair. */
  symbol: string;
  trigger: number;
  /** The price has to rise to it. */
  waitsForRise: boolean;
  /** Of the position that it is to close. */
  closes?: MeantPosition | undefined;
}

export interface TriggerFault {
  text: string;
  /** The same trigger will never do again. */
  isPassed?: true;
}

/**
 * Looks directly before a trigger is sent whether the price has passed it since it was asked for: the exchange would take a
 * stop for an order that waits on the other side, and the position had none. Null while it holds, else what to say.
 */
export async function triggerFault(asked: AskedTrigger): Promise<TriggerFault | null> {
  const { exchange, symbol, trigger, waitsForRise, closes } = asked;
  const account = await soonOrFailed(readCryptoPositions(exchange), LIMIT_MS).catch(() => null);
  // Closed meanwhile, on whatever device: the stop would wait for the next position of that side.
  if (closes && isGone(closes, symbol, account)) return { text: t("cryptoTrade.err.closePositionChanged") };
  const price = await priceNow(account, symbol);
  if (price === null) return { text: t("trade.priceWaiting") };
  return isAhead(trigger, waitsForRise, price) ? null : { text: passedText(trigger, price), isPassed: true };
}

/** While nobody knows what is open, the position may be there. */
const isGone = (position: MeantPosition, symbol: string, account: CryptoPositionsReply | null): boolean =>
  allPositions(account)?.every(
    (one) => one.symbol !== symbol || one.holdSide !== position.holdSide || !isOpenedWith(one, position),
  ) ?? false;

export const isAhead = (trigger: number, waitsForRise: boolean, price: number): boolean =>
  waitsForRise ? trigger > price : trigger < price;

export const passedText = (trigger: number, price: number): string =>
  t("cryptoTrade.err.triggerPassed", { trigger: plainNumber(trigger), price: plainNumber(price) });

const LIMIT_MS = 2000;

/** Where there is a position the exchange tells its own price; else Bitget's is the nearest that can be had. */
async function priceNow(account: CryptoPositionsReply | null, pair: string): Promise<number | null> {
  const mark = account?.futures?.positions.find(({ symbol }) => symbol === pair)?.markPrice;
  if (isPositive(mark)) return mark;
  const quote = await fetchPairQuote(pair, "futures");
  return quote && (quote.bid + quote.ask) / 2;
}
