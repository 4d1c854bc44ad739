import { asksUnseen } from "../../commands/ask-first";
import { CommandsStore, isInTheWay, runningAt } from "../../commands/running-commands";
import { closePosition } from "../acts/close-position";
import type { CloseRequest } from "../maker/close-requests";
import { amountToClose, positionToClose } from "../sending/close-order";
import { accountOf } from "../sending/exchange-commands";
import type { DeskNow } from "./order-desk";

/** Takes a request from elsewhere, such as a maker run's notice, when the close can start now. */
export function closeInTicket(desk: DeskNow, request: CloseRequest): boolean {
  const { source, gates } = desk();
  const { exchange, symbol, holdSide, menge } = request;
  if (!source || source.exchange !== exchange || source.pair !== symbol) return false;
  const position = positionToClose(source.positions?.futures?.positions, request);
  if (!position || amountToClose(menge, position.available) === null) return false;
  const place = { account: accountOf(exchange), symbol, side: holdSide };
  if (asksUnseen(source.panelId, place)) return false;
  if (isInTheWay(runningAt(CommandsStore.getState(), place), "close")) return false;
  closePosition(request, { place: "the pill on the chart", panelId: source.panelId, gates });
  return true;
}
