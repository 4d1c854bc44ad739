import type { RefObject } from "react";
import { useEvent } from "../state/window-events";
import { usePlace, usePlaceShown } from "../ui";
import { isMainTradePanel } from "./use-panel-connection";

/**
 * Runs the quick trades of menu, shortcut and coach in the main trade panel, while it can be seen: the buttons, where its
 * messages stand, and the whole ticket above them. Answers whether it does.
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
