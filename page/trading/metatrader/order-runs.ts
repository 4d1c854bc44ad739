import { createStore } from "../../state/storage/create-store";
import { toast } from "../../ui";

export type OrderPanelFeedback =
  | { art: "idle" }
  | { art: "submitting"; side: "buy" | "sell" }
  /** What must not be overlooked stays until the next order. */
  | { art: "success" | "error"; text: string; stays?: boolean };

interface OrderRunsState {
  byPanel: Readonly<Record<string, OrderPanelFeedback>>;
  /** When a quick trade of each side last came that sent an order, or met one on its way. */
  quickTrades: Readonly<Partial<Record<"buy" | "sell", number>>>;
}

const IDLE: OrderPanelFeedback = { art: "idle" };
const SHOWN_MS = 5000;

/**
 * What became of each trade panel's last order. It outlives the panel's view: a tab that was left and opened again in
 * the middle of an order must neither take a second one nor lose the answer.
 */
export const OrderRunsStore = createStore<OrderRunsState>(() => ({ byPanel: {}, quickTrades: {} }));

export const feedbackOf = ({ byPanel }: Pick<OrderRunsState, "byPanel">, panelId: string): OrderPanelFeedback =>
  (Object.hasOwn(byPanel, panelId) && byPanel[panelId]) || IDLE;

export const isSubmitting = (panelId: string): boolean =>
  feedbackOf(OrderRunsStore.getState(), panelId).art === "submitting";

const timers = new Map<string, ReturnType<typeof setTimeout>>();
const views = new Map<string, number>();

export function showOrderFeedback(panelId: string, feedback: OrderPanelFeedback): void {
  clearTimeout(timers.get(panelId));
  const set = (next: OrderPanelFeedback) =>
    OrderRunsStore.setState(({ byPanel }) => ({ byPanel: { ...byPanel, [panelId]: next } }));
  if (feedback.art !== "success" && feedback.art !== "error") {
    set(feedback);
  } else if (views.get(panelId)) {
    set(feedback);
    if (feedback.stays) return;
    timers.set(
      panelId,
      setTimeout(() => set(IDLE), SHOWN_MS),
    );
  } else {
    set(IDLE);
    toast.show({ text: feedback.text, tone: feedback.art });
  }
}

/** While a view of the panel is on the screen, answers are shown there. */
export function watchOrderRuns(panelId: string): () => void {
  views.set(panelId, (views.get(panelId) ?? 0) + 1);
  return () => void views.set(panelId, (views.get(panelId) ?? 1) - 1);
}
