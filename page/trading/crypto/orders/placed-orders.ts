import { createPersistedStore, repairEntries } from "../../../state/storage/create-store";
import { exchangeKey } from "../pair/account-news";

const MOST = 200;

/**
 * The client order ids of the last limit orders that the user has placed. They are stored, because an order can stay
 * open for weeks. The orders of maker runs (limit orders that follow the price) aren't included.
 */
const PlacedOrdersStore = createPersistedStore<{ orders: Readonly<Record<string, string>> }>(
  {
    key: "terminal.user-mark.placed-orders",
    merge: (stored) => ({ orders: repairEntries(stored, "orders", (id) => (typeof id === "string" ? id : undefined)) }),
  },
  () => ({ orders: {} }),
);

/** Call when an exchange has accepted a limit order of the user. `orderId` is the exchange's id of the order. */
export function notePlacedOrder(exchange: string, orderId: string, clientOid: string): void {
  const newest = Object.entries(PlacedOrdersStore.getState().orders).slice(1 - MOST);
  PlacedOrdersStore.setState({ orders: Object.fromEntries([...newest, [keyOf(exchange, orderId), clientOid]]) });
}

/** Undefined if the user has placed the order elsewhere, or so long ago that its client order id was removed. */
export function clientOidOfPlaced(exchange: string, orderId: string): string | undefined {
  const { orders } = PlacedOrdersStore.getState();
  const key = keyOf(exchange, orderId);
  return Object.hasOwn(orders, key) ? orders[key] : undefined;
}

const keyOf = (exchange: string, orderId: string) => `${exchangeKey(exchange)}|${orderId}`;
