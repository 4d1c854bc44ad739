import type { OrderAnswer } from "../orders/ask-order";

/** What a maker run needs of an exchange. */
export interface MakerBoerse {
  kurs(): number | null | undefined;
  offeneOrders(): Promise<{ orderId: string; size: number; filledSize?: number }[]>;
  /** A fresh client order id. */
  kennung(): string;
  /** Answers the exchange's order id. */
  setze(preis: number, menge: string, kennung: string): Promise<string | null | undefined>;
  storniere(orderId: string): Promise<unknown>;
  /** Nothing when the exchange doesn't know the order. */
  auskunft(kennung: string): Promise<OrderAnswer | null | undefined>;
}

/** `gefuellt` is what was filled of the order in all. */
export type OrderState =
  | { art: "offen"; gefuellt: number; orderId: string }
  | { art: "fertig"; gefuellt: number; storniert: boolean }
  | { art: "abgelehnt"; gefuellt: number }
  | { art: "gibt_es_nicht" }
  | { art: "unbekannt" };

const UNKNOWN: OrderState = { art: "unbekannt" };

/** By client id, as it is found even when the answer to the order was lost. Never rejects. */
export async function askOrderState(boerse: MakerBoerse, kennung: string): Promise<OrderState> {
  try {
    return stateOf(await boerse.auskunft(kennung));
  } catch {
    return UNKNOWN;
  }
}

/** Of an order that was seen in the market. Never rejects. */
export async function lookAtOrder(
  boerse: MakerBoerse,
  { orderId, kennung }: { orderId: string; kennung: string },
): Promise<OrderState> {
  const open = await boerse.offeneOrders().catch(() => []);
  const found = open.find((order) => order.orderId === orderId);
  if (found) {
    const { filledSize } = found;
    return typeof filledSize === "number" && Number.isFinite(filledSize)
      ? { art: "offen", gefuellt: filledSize, orderId }
      : UNKNOWN;
  }
  const state = await askOrderState(boerse, kennung);
  return state.art === "gibt_es_nicht" ? UNKNOWN : state;
}

export function stateOf(answer: OrderAnswer | null | undefined): OrderState {
  if (!answer) return { art: "gibt_es_nicht" };
  const { status, gefuellt, orderId, stornoGrund } = answer;
  if (!Number.isFinite(gefuellt) || gefuellt < 0) return UNKNOWN;
  if (status === "live" || status === "partially_filled") return { art: "offen", gefuellt, orderId };
  // Filled with nothing in it: whoever believed that would send the same order again.
  if (status === "filled") return gefuellt > 0 ? { art: "fertig", gefuellt, storniert: false } : UNKNOWN;
  if (status !== "canceled") return UNKNOWN;
  return stornoGrund === "post_only_cancel"
    ? { art: "abgelehnt", gefuellt }
    : { art: "fertig", gefuellt, storniert: true };
}
