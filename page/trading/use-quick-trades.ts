import { type RefObject, useEffect } from "react";
import { useEvent } from "../state/window-events";
import { usePlace, usePlaceShown } from "../ui";
import { registerQuickTradeReceiver } from "./quick-trade-receivers";
import { isMainTradePanel } from "./use-panel-connection";

/**
 * Runs the quick trades of menu, shortcut and coach in the main trade panel, while it can be seen: the buttons, where its
 * messages stand, and the whole ticket above them.
 */
export function useQuickTrades(
  panelId: string,
  ticket: RefObject<Element | null>,
  submit: (side: "buy" | "sell") => void,
): void {
  const ticketPlace = `${panelId} ticket`;
  usePlace(ticketPlace, ticket);
  const isSeen = [usePlaceShown(panelId), usePlaceShown(ticketPlace)].every(Boolean);
  const isReceiver = isSeen && isMainTradePanel(panelId);
  useEffect(() => (isReceiver ? registerQuickTradeReceiver() : undefined), [isReceiver]);
  useEvent("brantel:quick-trade", (detail) => {
    const side = detail?.side;
    if (isReceiver && (side === "buy" || side === "sell")) submit(side);
  });
}
