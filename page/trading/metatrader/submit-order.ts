import { t } from "../../texts";
import { isDone, isUnclear, type MtCommandTarget, newOrderCommandId, placeMtOrder } from "./mt-commands";
import { isSubmitting, showOrderFeedback } from "./order-runs";
import { checkOrder, formatLot, type Ticket } from "./order-ticket";
import { TradeLinesStore } from "./trade-lines-store";

/** Sends the ticket's order for this side, unless the panel's last one is still on its way. */
export async function submitMtOrder(
  panelId: string,
  side: "buy" | "sell",
  conn: MtCommandTarget | null,
  ticket: Ticket,
): Promise<void> {
  if (!conn || isSubmitting(panelId)) return;
  const order = checkOrder(side, ticket);
  if ("fault" in order) {
    if (order.fault) showOrderFeedback(panelId, { art: "error", text: t(order.fault) });
    return;
  }
  const { symbol, mode } = ticket;
  showOrderFeedback(panelId, { art: "submitting", side });
  try {
    const outcome = await placeMtOrder({ conn, symbol, side, commandId: newOrderCommandId(), ...order });
    if (!isDone(outcome)) {
      showOrderFeedback(panelId, { art: "error", text: outcome.message, stays: isUnclear(outcome) });
      return;
    }
    if (mode === "risk") TradeLinesStore.getState().hide(symbol);
    const done = t("trade.feedbackSuccess", {
      side: t(side === "buy" ? "trade.sideBuy" : "trade.sideSell"),
      volume: formatLot(order.volume),
      symbol,
      message: outcome.message,
    });
    const text = outcome.via === "server" ? `${done} · ${t("trade.viaServer")}` : done;
    showOrderFeedback(panelId, { art: "success", text });
  } catch (error) {
    const text = (error as Error | null)?.message || t("trade.feedbackUnknownError");
    showOrderFeedback(panelId, { art: "error", text });
  }
}
