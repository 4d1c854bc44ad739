import { useEffect, useRef } from "react";
import { useEvent } from "../state/window-events";
import { isSubmitting } from "./order-runs";
import { registerQuickTradeReceiver } from "./quick-trade-receivers";

/** A held menu shortcut repeats, at first after up to a second. */
const KEY_REPEAT_MS = 1000;

/** Runs the quick trades of menu, shortcut and coach in the main trade panel: one order for each press. */
export function useQuickTrades(panelId: string, submit: (side: "buy" | "sell") => void): void {
  const isReceiver = panelId === "trade";
  const last = useRef({ side: "", at: Number.NEGATIVE_INFINITY });
  useEffect(() => (isReceiver ? registerQuickTradeReceiver() : undefined), [isReceiver]);
  useEvent("brantel:quick-trade", (detail) => {
    const side = detail?.side;
    if (!isReceiver || (side !== "buy" && side !== "sell")) return;
    const at = performance.now();
    const isRepeat = last.current.side === side && at - last.current.at < KEY_REPEAT_MS;
    if (!isRepeat) submit(side);
    // Refused ones may be tried again at once.
    if (isRepeat || isSubmitting(panelId)) last.current = { side, at };
  });
}
