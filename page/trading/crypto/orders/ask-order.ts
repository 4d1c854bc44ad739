import { soonOrFailed } from "../../../state/server/api-client";
import { cryptoTradeApi } from "../../../state/server/crypto-routes";

export interface OrderAnswer {
  orderId: string;
  status: "live" | "partially_filled" | "filled" | "canceled";
  gefuellt: number;
  stornoGrund?: string;
}

/** Requests the state of an order. Null if the exchange doesn't know the order. Throws if the answer is invalid. */
export async function askOrder(exchange: string, symbol: string, clientOid: string): Promise<OrderAnswer | null> {
  const answer = await soonOrFailed(cryptoTradeApi.orderInfo(symbol, clientOid, exchange));
  if (answer?.found === false) return null;
  const said = String(answer?.status ?? "")
    .trim()
    .toLowerCase();
  const status = STATUSES.find((known) => known === (said === "cancelled" ? "canceled" : said));
  if (!status) throw new Error("auskunft: unbekannter Status");
  const gefuellt = amountOf(answer.gefuellteMenge);
  if (gefuellt === null) throw new Error("auskunft: keine gefuellte Menge");
  const { orderId, stornoGrund } = answer;
  if (!orderId || typeof orderId !== "string") throw new Error("auskunft: keine Order-Nummer");
  const reason = typeof stornoGrund === "string" ? stornoGrund.toLowerCase() : "";
  return { orderId, status, gefuellt, ...(reason && { stornoGrund: reason }) };
}

const STATUSES = ["live", "partially_filled", "filled", "canceled"] as const;

/** Reads an amount that is sent as a number or a string. Null if the value is negative or not a number. */
export function amountOf(value: unknown): number | null {
  const amount = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return typeof amount === "number" && Number.isFinite(amount) && amount >= 0 ? amount : null;
}
