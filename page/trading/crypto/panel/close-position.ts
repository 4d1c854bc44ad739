import type { CryptoPosition } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { asksUnseen } from "../../commands/ask-first";
import { CommandsStore, isInTheWay, runningAt } from "../../commands/running-commands";
import { tellFault } from "../../commands/tell-outcome";
import { withoutDust } from "../decimal-text";
import type { CloseRequest } from "../maker/close-requests";
import { makerRunKey, recordMakerFailure } from "../maker/maker-runs";
import { MakerEntryStore } from "../maker-store";
import { mayRunToClose } from "../order-rules";
import { ruleOf } from "../pair/kept-rules";
import { amountToClose, closingOrder, positionToClose, pressClose } from "../sending/close-order";
import { accountOf } from "../sending/exchange-commands";
import type { DeskNow } from "./order-desk";

export interface PressedClose {
  exchange: string;
  position: Pick<CryptoPosition, "symbol" | "holdSide" | "cTime">;
  /** In coins; all that can be closed without it. */
  quantity?: string | undefined;
  /** At the market price, whatever the settings say. */
  isImmediate?: boolean;
  /** From outside the panel. */
  isRequested?: boolean;
}

/** Who wants out is asked about an untested exchange, but never reads about the risks of leverage first. */
export const closeExchangePosition = (desk: DeskNow, asked: PressedClose, onDropped?: () => void): void =>
  desk().gates.withCommunityAck(() => send(desk, asked), onDropped);

function send(desk: DeskNow, asked: PressedClose, isWanted = false): void {
  const { source, gates, runs } = desk();
  if (!source) return;
  const { panelId, exchange } = source;
  const position =
    exchange === asked.exchange ? positionToClose(source.positions?.futures?.positions, asked.position) : undefined;
  // Whoever asked from elsewhere has taken its notice away: this one stays until it was read.
  const fail = (errorKey: string) =>
    tellFault(panelId, t(`cryptoTrade.err.${errorKey}`), ...(asked.isRequested ? [null] : []));
  if (!position) return void fail("closePositionChanged");
  const { symbol, holdSide: side, cTime } = position;
  const rule = ruleOf(exchange, symbol, "futures");
  const available = withoutDust(position.available);
  const quantity = asked.quantity === undefined ? available : Number(asked.quantity);
  if (!(quantity > 0 && quantity <= available)) return void fail("amountInvalid");
  const order = closingOrder(position, quantity, rule);
  if (!order.ok) return void fail(order.errorKey);
  const request = { ...order.body, exchange, ...gates.communityFlag() };
  const { size: menge } = request;
  const isPart = Number(menge) < position.size;
  void pressClose({
    request,
    position,
    asMaker: MakerEntryStore.getState().e.aktivSchliessen && !asked.isImmediate && mayRunToClose(rule),
    startRun: () => runs.start({ request, pricePrecision: rule?.pricePrecision, cTime }),
    panelId,
    isWanted,
    onWanted: () => send(desk, asked, true),
    done: () =>
      isPart
        ? t("makerLauf.ausGefuelltZu", { symbol, seite: t(`makerLauf.seite.${side}`), menge })
        : t("cryptoTrade.positionClosed"),
  });
}

/** Takes a request from elsewhere, such as a maker run's notice, when the close can start now. */
export function closeInTicket(desk: DeskNow, request: CloseRequest): boolean {
  const { source } = desk();
  const { exchange, symbol, holdSide, menge, sofort: isImmediate = false } = request;
  if (!source || source.exchange !== exchange || source.pair !== symbol) return false;
  const position = positionToClose(source.positions?.futures?.positions, request);
  if (!position) return false;
  const quantity = amountToClose(menge, position.available);
  if (quantity === null) return false;
  const asked = { exchange, position, isImmediate, quantity, isRequested: true };
  const place = { account: accountOf(exchange), symbol, side: holdSide };
  const key = makerRunKey(exchange, symbol, holdSide);
  if (asksUnseen(source.panelId, place)) return false;
  if (isInTheWay(runningAt(CommandsStore.getState(), place), "close")) return false;
  closeExchangePosition(desk, asked, () =>
    recordMakerFailure(key, t("chartHandel.abgebrochen"), "close", quantity, position.cTime),
  );
  return true;
}
