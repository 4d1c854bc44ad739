import type { RefObject } from "react";
import { isMainTradePanel } from "../state/trade-route/trade-target";
import { useEvent } from "../state/window-events";
import { usePlace, usePlaceShown } from "../ui";

/**
 * Calls `submit` when the user buys or sells with the menu, the toolbar or a keyboard shortcut. Only the main trade
 * panel does this, and only while the panel and its whole ticket are visible. Returns true if this panel does it now.
 */
export function useQuickTrades(
  panelId: string,
  ticket: RefObject<Element | null>,
  submit: (side: "buy" | "sell") => void,
): boolean {
  const ticketPlace = `${panelId} ticket`;
  usePlace(ticketPlace, ticket);
  const isSeen = [usePlaceShown(panelId), usePlaceShown(ticketPlace)].every(Boolean);
  const isReceiver = isSeen && isMainTradePanel(panelId);
  useEvent("brantel:quick-trade", (detail) => {
    const side = detail?.side;
    if (isReceiver && (side === "buy" || side === "sell")) submit(side);
  });
  return isReceiver;
}
