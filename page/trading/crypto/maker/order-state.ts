import type { OrderAnswer } from "../orders/ask-order";

/** The functions of an exchange that a maker run needs. */
export interface MakerBoerse {
  kurs(): number | null | undefined;
  offeneOrders(): Promise<{ orderId: string; size: number; filledSize?: number }[]>;
  /** Returns a new client order id. */
  kennung(): string;
  /** Places an order, and returns the exchange's order id. */
  setze(preis: number, menge: string, kennung: string): Promise<string | null | undefined>;
  storniere(orderId: string): Promise<unknown>;
  /** Returns null or undefined if the exchange doesn't know the order. */
  auskunft(kennung: string): Promise<OrderAnswer | null | undefined>;
}

/** `gefuellt` is the total filled amount of the order. */
export type OrderState =
  | { art: "offen"; gefuellt: number; orderId: string }
  | { art: "fertig"; gefuellt: number; storniert: boolean }
  | { art: "abgelehnt"; gefuellt: number }
  | { art: "gibt_es_nicht" }
  | { art: "unbekannt" };

const UNKNOWN: OrderState = { art: "unbekannt" };

/**
 * Requests the state of an order. The order is found by its client order id, which is known even if the answer to the
 * order was lost. Never rejects.
 */
export async function askOrderState(boerse: MakerBoerse, kennung: string): Promise<OrderState> {
  try {
    return stateOf(await boerse.auskunft(kennung));
  } catch {
    return UNKNOWN;
  }
}

/**
 * Requests the state of an order that certainly exists. So if the exchange can't find the order, the returned state is
 * "unbekannt" (unknown) and not "gibt_es_nicht" (doesn't exist). Never rejects.
 */
export async function lookAtOrder(
  boerse: MakerBoerse,
  { orderId, kennung }: { orderId: string; kennung: string },
): Promise<OrderState> {
  const open = await boerse.offeneOrders().catch(() => []);
  const { filledSize } = open.find((order) => order.orderId === orderId) ?? {};
  if (typeof filledSize === "number" && Number.isFinite(filledSize))
    return { art: "offen", gefuellt: filledSize, orderId };
  // The order isn't open any more, or the list doesn't say how much of it is filled.
  const state = await askOrderState(boerse, kennung);
  return state.art === "gibt_es_nicht" ? UNKNOWN : state;
}

export function stateOf(answer: OrderAnswer | null | undefined): OrderState {
  if (!answer) return { art: "gibt_es_nicht" };
  const { status, gefuellt, orderId, stornoGrund } = answer;
  if (!Number.isFinite(gefuellt) || gefuellt < 0) return UNKNOWN;
  if (status === "live" || status === "partially_filled") return { art: "offen", gefuellt, orderId };
  // A filled order can't have a filled amount of 0. If the run used the 0, it would order the same amount again.
  if (status === "filled") return gefuellt > 0 ? { art: "fertig", gefuellt, storniert: false } : UNKNOWN;
  if (status !== "canceled") return UNKNOWN;
  return stornoGrund === "post_only_cancel"
    ? { art: "abgelehnt", gefuellt }
    : { art: "fertig", gefuellt, storniert: true };
}
