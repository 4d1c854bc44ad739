import type { OrderAnswer } from "../orders/ask-order";
import { makerClientOid } from "./maker-step";
import type { MakerBoerse } from "./order-state";

export type Fault =
  /** The exchange gets the order, but its answer is lost. */
  | "answer lost"
  | "order lost"
  | "refused"
  | "post-only"
  /** The exchange accepts the order, and then cancels it because the market would have filled it at once. */
  | "post-only later"
  | "cancel fails"
  | "cancel answer lost"
  | "fills before cancel"
  | "no info"
  | "not found"
  /** The list of open orders doesn't say how much of each order is filled. */
  | "no amounts";

interface BookOrder extends OrderAnswer {
  clientOid: string;
  size: number;
  price: number;
}

/**
 * Creates a simulated exchange for tests of maker runs (limit orders that follow the price). Its `book` contains all
 * orders, so that a test can compare them with the reports of the maker run. `fault` is called before each request to
 * the exchange, and returns how the request must fail, or undefined if the request must succeed. Time passes only while
 * the maker run waits.
 */
export function testExchange(
  fault: (call: "place" | "cancel" | "info" | "orders") => Fault | undefined = () => undefined,
) {
  const book: BookOrder[] = [];
  const exchange = {
    book,
    now: 0,
    price: 100 as number | null,
    /** Called after each pause of the maker run. The simulated time passes only during these pauses. */
    onTime: () => {},
    filled: () => Number(book.reduce((sum, order) => sum + order.gefuellt, 0).toFixed(8)),
    live: () => book.filter(({ status }) => status === "live" || status === "partially_filled"),
    fill: (amount: number) => {
      for (const order of exchange.live()) {
        order.gefuellt = Number(Math.min(order.size, order.gefuellt + amount).toFixed(8));
        order.status = order.gefuellt === order.size ? "filled" : "partially_filled";
      }
    },
    cancelAll: (stornoGrund?: string) => {
      for (const order of exchange.live()) Object.assign(order, { status: "canceled", stornoGrund });
    },
    jetzt: () => exchange.now,
    warte: async (ms: number) => {
      exchange.now += ms;
      exchange.onTime();
    },
  };
  let keys = 0;
  const boerse: MakerBoerse = {
    kurs: () => exchange.price,
    kennung: () => makerClientOid(`key-${++keys}`),
    offeneOrders: async () => {
      const failure = fault("orders");
      if (failure && failure !== "no amounts") throw new Error("timeout");
      return exchange
        .live()
        .map(({ orderId, size, gefuellt }) => ({ orderId, size, ...(!failure && { filledSize: gefuellt }) }));
    },
    setze: async (price, menge, clientOid) => {
      const failure = fault("place");
      if (failure === "post-only") throw { status: 400, message: "HTTP 400", data: { error: "post_only_rejected" } };
      if (failure === "refused") throw { status: 400, message: "insufficient balance", data: {} };
      if (failure === "order lost") throw { status: 0, message: "timeout" };
      const orderId = `o${book.length + 1}`;
      book.push({ orderId, clientOid, size: Number(menge), price, status: "live", gefuellt: 0 });
      if (failure === "post-only later") exchange.cancelAll("post_only_cancel");
      if (failure === "answer lost") throw { status: 0, message: "timeout" };
      return orderId;
    },
    storniere: async () => {
      const failure = fault("cancel");
      if (failure === "cancel fails") throw { status: 502, message: "HTTP 502" };
      if (failure === "fills before cancel") exchange.fill(0.3);
      exchange.cancelAll();
      if (failure === "cancel answer lost") throw { status: 0, message: "timeout" };
    },
    auskunft: async (clientOid) => {
      const failure = fault("info");
      if (failure === "no info") throw new Error("timeout");
      const order = book.find((other) => other.clientOid === clientOid);
      return order && failure !== "not found" ? { ...order } : null;
    },
  };
  return { exchange, boerse };
}
