import { useEffect } from "react";
import { useEvent } from "../state/window-events";
import { usePlaceShown } from "../ui";
import { registerQuickTradeReceiver } from "./quick-trade-receivers";
import { isMainTradePanel } from "./use-panel-connection";

/** Runs the quick trades of menu, shortcut and coach in the main trade panel, while it can be seen. */
export function useQuickTrades(panelId: string, submit: (side: "buy" | "sell") => void): void {
  const isReceiver = usePlaceShown(panelId) && isMainTradePanel(panelId);
  useEffect(() => (isReceiver ? registerQuickTradeReceiver() : undefined), [isReceiver]);
  useEvent("brantel:quick-trade", (detail) => {
    const side = detail?.side;
    if (isReceiver && (side === "buy" || side === "sell")) submit(side);
  });
}
