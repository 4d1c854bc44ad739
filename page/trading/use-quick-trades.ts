import { useEffect } from "react";
import { useEvent } from "../state/window-events";
import { toast } from "../ui";
import { isSubmitting, OrderRunsStore } from "./metatrader/order-runs";
import { registerQuickTradeReceiver } from "./quick-trade-receivers";

/** A held menu shortcut repeats, at first after up to a second. */
const KEY_REPEAT_MS = 1200;

/** Runs the quick trades of menu, shortcut and coach in the main trade panel: one order for each press. */
export function useQuickTrades(panelId: string, submit: (side: "buy" | "sell") => void): void {
  const isReceiver = panelId === "trade";
  useEffect(() => (isReceiver ? registerQuickTradeReceiver() : undefined), [isReceiver]);
  useEvent("brantel:quick-trade", (detail) => {
    const side = detail?.side;
    if (!isReceiver || (side !== "buy" && side !== "sell")) return;
    const at = performance.now();
    const { quickTrades } = OrderRunsStore.getState();
    const isRepeat = at - (quickTrades[side] ?? Number.NEGATIVE_INFINITY) < KEY_REPEAT_MS;
    if (!isRepeat) submit(side);
    // It can't be told from a second press that was meant: whoever made one must hear that it sent nothing.
    else if (!isSubmitting(panelId))
      toast.show({ id: "quick-trade", text: "Zu viele Orders — bitte kurz warten.", tone: "warning" });
    // Refused ones may be tried again at once.
    if (isRepeat || isSubmitting(panelId)) OrderRunsStore.setState({ quickTrades: { ...quickTrades, [side]: at } });
  });
}
