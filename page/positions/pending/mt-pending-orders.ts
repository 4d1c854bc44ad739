import { isRecord } from "../../../src/page-api/is-record";
import { positiveOrNull } from "../../state/numbers";

export const MT_PENDING_TYPES = [
  "buy_limit",
  "sell_limit",
  "buy_stop",
  "sell_stop",
  "buy_stop_limit",
  "sell_stop_limit",
] as const;
export type MtPendingType = (typeof MT_PENDING_TYPES)[number];

/** The numbers that MetaTrader uses for the types of pending orders. */
const TYPE_BY_CODE: ReadonlyMap<number, MtPendingType> = new Map([
  [2, "buy_limit"],
  [3, "sell_limit"],
  [4, "buy_stop"],
  [5, "sell_stop"],
]);

export interface MtPendingOrder {
  connectionId: string;
  ticket: string;
  symbol: string;
  typ: { bekannt: MtPendingType } | { unbekannt: string };
  volume: number;
  price: number | null;
  sl: number | null;
  tp: number | null;
  state: string | null;
  time: string | null;
}

/** What an account has reported about its pending orders: nothing, invalid data, or a list. */
export type PendingFinding =
  | { art: "fehlt" }
  | { art: "ungueltig"; grund: "kein_array" | "zeile" | "duplikat" | "duplikat_kontext" }
  | { art: "gemeldet"; orders: readonly MtPendingOrder[] };

export interface PendingConnection {
  connectionId: string;
  label: string;
  connected: boolean;
  status: string | null;
  befund: PendingFinding;
}

export type PendingConnections =
  { ok: true; verbindungen: readonly PendingConnection[] } | { ok: false; grund: "fehlt" | "form" | "id" };

/**
 * Reads the pending orders by account. One invalid order makes its account's whole list invalid, because a list without
 * that order would look complete.
 */
export function validateMtPendingConnections(data: unknown): PendingConnections {
  const refused = (grund: "fehlt" | "form" | "id") => ({ ok: false, grund }) as const;
  if (!isRecord(data) || data.connections == null) return refused("fehlt");
  if (!Array.isArray(data.connections)) return refused("form");
  const found = new Map<string, PendingConnection>();
  for (const entry of data.connections as unknown[]) {
    if (!isRecord(entry)) return refused("form");
    if (entry.platform === "crypto") continue;
    const connectionId = firstText(entry.connectionId, entry.id);
    if (connectionId === undefined) return refused("id");
    const earlier = found.get(connectionId);
    if (earlier) {
      const befund = { art: "ungueltig", grund: "duplikat_kontext" } as const;
      found.set(connectionId, { ...earlier, connected: false, befund });
      continue;
    }
    const status = typeof entry.status === "string" ? entry.status : null;
    found.set(connectionId, {
      connectionId,
      label: firstText(entry.accountLabel, entry.broker, entry.platform) ?? connectionId,
      connected: status === "connected",
      status,
      befund: validateMtPendingOrders(entry.orders, connectionId),
    });
  }
  return { ok: true, verbindungen: [...found.values()] };
}

export function validateMtPendingOrders(orders: unknown, connectionId: string): PendingFinding {
  if (orders == null) return { art: "fehlt" };
  if (!Array.isArray(orders)) return { art: "ungueltig", grund: "kein_array" };
  const read = orders.map((order) => readOrder(order, connectionId)).filter((order) => order !== null);
  if (read.length < orders.length) return { art: "ungueltig", grund: "zeile" };
  if (new Set(read.map(({ ticket }) => ticket)).size < read.length) return { art: "ungueltig", grund: "duplikat" };
  return { art: "gemeldet", orders: read };
}

/** Returns null if any field is invalid. */
function readOrder(order: unknown, connectionId: string): MtPendingOrder | null {
  if (!isRecord(order)) return null;
  const { symbol, volume, price = null, sl = null, tp = null, state = null, time = null } = order;
  const ticket = isNumber(order.ticket) ? String(order.ticket) : order.ticket;
  const typ = typeOf(order.type);
  const isWhole =
    isText(ticket) &&
    isText(symbol) &&
    isNumber(volume) &&
    volume > 0 &&
    isNullOr(isNumber, price) &&
    (price === null || price > 0) &&
    isNullOr(isNumber, sl) &&
    isNullOr(isNumber, tp) &&
    isNullOr(isString, state) &&
    isNullOr(isString, time) &&
    typ !== null;
  if (!isWhole) return null;
  // MetaTrader itself uses 0 for an order without a stop or target.
  const levels = { sl: positiveOrNull(sl), tp: positiveOrNull(tp) };
  return { connectionId, ticket, symbol, typ, volume, price, ...levels, state, time };
}

function typeOf(type: unknown): MtPendingOrder["typ"] | null {
  if (Number.isInteger(type)) {
    const bekannt = TYPE_BY_CODE.get(type as number);
    return bekannt ? { bekannt } : { unbekannt: String(type) };
  }
  if (typeof type !== "string") return null;
  const bekannt = MT_PENDING_TYPES.find((known) => known === type);
  return bekannt ? { bekannt } : { unbekannt: type };
}

const isString = (value: unknown): value is string => typeof value === "string";
const isText = (value: unknown): value is string => isString(value) && value !== "";
const isNumber = (value: unknown): value is number => Number.isFinite(value);
const isNullOr = <T>(isIt: (value: unknown) => value is T, value: unknown): value is T | null =>
  value === null || isIt(value);

const firstText = (...values: unknown[]): string | undefined => values.find(isText);
