import { BrokerStore } from "../../../state/accounts/broker-store";
import { steadyNow } from "../../../state/steady-clock";
import { t } from "../../../texts";
import { warningAt } from "../../commands/running-commands";
import { ruleOf } from "../pair/kept-rules";
import { readMeta } from "../pair/pair-facts";
import { knownCryptoPositions } from "../positions/positions-feed";
import { isCommunityAcknowledged } from "../risk/risk-acknowledgements";
import { amountToClose, closingOrder, positionToClose, pressClose } from "../sending/close-order";
import { accountOf } from "../sending/exchange-commands";
import { tradeErrorKeyOf } from "../trade-errors";
import type { CloseRequest } from "./close-requests";
import { makerRunKey, recordMakerFailure } from "./maker-runs";
import { type PositionLeft, positionLeft } from "./use-position-left";

/**
 * Closes at the market price while no chart or panel shows the account: whoever wants out needs none. False where
 * something must be asked first, which needs a view. What fails is told as a run's failure, from where it can be pressed for
 * again.
 */
export function closeUnseen(request: CloseRequest): boolean {
  const { exchange, symbol, holdSide: side } = request;
  const account = BrokerStore.getState().connections.find(({ id }) => id === accountOf(exchange));
  const isCommunity = account?.tier === "community";
  if (isCommunity && !isCommunityAcknowledged(exchange)) return false;
  if (warningAt({ account: accountOf(exchange), symbol, side }) !== null) return false;
  void close(request, isCommunity ? { unverified_acknowledged: true } : {});
  return true;
}

async function close(request: CloseRequest, flag: { unverified_acknowledged?: true }): Promise<void> {
  const { exchange, symbol, holdSide, cTime, menge = "" } = request;
  const pressedAt = steadyNow();
  const fail = (text: string) =>
    recordMakerFailure(makerRunKey(exchange, symbol, holdSide), text, "close", menge, cTime ?? undefined);
  try {
    const told = await knownCryptoPositions(exchange);
    const position = told ? positionToClose(told.futures?.positions, request) : asTold(request);
    if (!position) return fail(t(WHY_NONE[positionLeft(told, request).state]));
    const size = amountToClose(request.menge, position.available);
    if (size === null) return fail(t("cryptoTrade.err.amountInvalid"));
    const orderNow = () => closingOrder(position, size, ruleOf(exchange, symbol, "futures"));
    let order = orderNow();
    // Only a part needs rules: whoever closes all doesn't wait for them.
    if (!order.ok && order.errorKey === "closeRuleUnavailable")
      order = await readMeta(exchange, symbol, "futures").then(orderNow, orderNow);
    if (!order.ok) return fail(t(`cryptoTrade.err.${order.errorKey}`));
    const outcome = await pressClose({
      request: { ...order.body, exchange, ...flag },
      position,
      asMaker: false,
      startRun: () => false,
      panelId: "",
      pressedAt,
      onWanted: () => {},
      done: () =>
        t("chartHandel.schliessenSchnell", { seite: t(`makerLauf.seite.${holdSide}`), menge: order.body.size }),
    });
    if (!outcome) fail(t("cryptoTrade.err.inProgress"));
    else if (outcome.result === "refused" || outcome.result === "unsent") fail(outcome.message);
  } catch (error) {
    // Nothing was sent yet: only his positions couldn't be read.
    fail(t(`cryptoTrade.err.${tradeErrorKeyOf(error) === "auth" ? "auth" : "exchangeUnreachable"}`));
  }
}

/** The word of whoever asks for it, where no list can be had. */
const asTold = ({ menge, cTime, ...position }: CloseRequest) =>
  menge ? { ...position, available: Number(menge), cTime: cTime ?? undefined } : undefined;

const WHY_NONE: Record<PositionLeft["state"], string> = {
  held: "chart.positionHeld",
  closed: "chartHandel.positionGeaendert",
  asking: "cryptoTrade.err.exchangeUnreachable",
  unknown: "cryptoTrade.err.exchangeUnreachable",
};
