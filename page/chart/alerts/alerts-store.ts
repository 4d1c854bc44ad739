import { isRecord } from "../../../src/page-api/is-record";
import { newClientId } from "../../state/client-id";
import { isPositive } from "../../state/numbers";
import { alertsApi } from "../../state/server/user-routes";
import { createPersistedStore } from "../../state/storage/create-store";
import { registerServerCopy } from "../../state/storage/server-copies";
import { listCopy } from "../../state/sync/list-copy";
import { worldTime } from "../../state/when";

export type AlertDirection = "above" | "below";

/** A price the user wants to hear about when the market crosses it. */
export interface PriceAlert {
  id: string;
  symbol: string;
  price: number;
  /** The crossing that fires it. */
  direction: AlertDirection;
  /** Until it fired. */
  active: boolean;
  /** Milliseconds. */
  createdAt: number;
  triggeredAt?: number;
  triggeredPrice?: number;
}

export const ALERT_SYMBOL_PATTERN = /^[A-Za-z0-9._/-]{1,32}$/;
const MAX_ALERTS = 100;

interface AlertsState {
  /** Oldest first. */
  alerts: PriceAlert[];
  /** Raised by every change made on this machine: only these are uploaded. */
  dirtyCounter: number;
  /** Answers the new id, or null for an impossible symbol or price, and while as many as allowed wait to fire. */
  addAlert(symbol: string, price: number, direction: AlertDirection): string | null;
  removeAlert(id: string): void;
  /** Who moves an alert across the market says its new direction too: it would only fire on the way back. */
  updatePrice(id: string, price: number, direction?: AlertDirection): void;
  markTriggered(id: string, price: number): void;
  setAll(alerts: unknown): void;
}

export const AlertsStore = createPersistedStore<AlertsState>(
  {
    key: "brantel-alerts-v1",
    version: 1,
    writeDelayMs: 200,
    stored: ({ alerts }) => ({ alerts }),
    merge: (stored, initial) => ({ ...initial, alerts: validAlerts(isRecord(stored) ? stored.alerts : []) }),
  },
  (set, get) => {
    const change = (edit: (alerts: PriceAlert[]) => PriceAlert[]) =>
      set(({ alerts, dirtyCounter }) => ({ alerts: edit(alerts), dirtyCounter: dirtyCounter + 1 }));
    const patch = (id: string, fields: Partial<PriceAlert>) =>
      change((alerts) => alerts.map((alert) => (alert.id === id ? { ...alert, ...fields } : alert)));
    return {
      alerts: [],
      dirtyCounter: 0,
      addAlert: (name, price, direction) => {
        const symbol = name.trim();
        if (!ALERT_SYMBOL_PATTERN.test(symbol) || !isPositive(price)) return null;
        if (get().alerts.filter((alert) => alert.active).length >= MAX_ALERTS) return null;
        const added = { id: newClientId("al"), symbol, price, direction, active: true, createdAt: worldTime() };
        change((alerts) => [...withoutOldestFired(alerts, MAX_ALERTS - 1), added]);
        return added.id;
      },
      removeAlert: (id) => change((alerts) => alerts.filter((alert) => alert.id !== id)),
      updatePrice: (id, price, direction) => {
        if (isPositive(price)) patch(id, direction ? { price, direction } : { price });
      },
      markTriggered: (id, price) => patch(id, { active: false, triggeredAt: worldTime(), triggeredPrice: price }),
      setAll: (alerts) => set({ alerts: validAlerts(alerts) }),
    };
  },
);

registerServerCopy(
  listCopy({
    name: "alerts",
    store: AlertsStore,
    read: (state) => state.alerts,
    changeOf: (state) => state.dirtyCounter,
    replace: (alerts) => AlertsStore.getState().setAll(alerts),
    isValid: isValidPriceAlert,
    idOf: (alert) => alert.id,
    // Moved on one computer, it still fires at its old price on another that has not heard of it.
    choose: (ours, theirs) => (ours.active ? ours : theirs),
    route: { load: loadAlerts, save: (alerts) => alertsApi.put(alerts as PriceAlert[]) },
    delayMs: 2_000,
  }),
);

/** The crossing that fires an alert at this price; `lastClose` is missing on an empty chart. */
export function alertDirection(price: number, lastClose: number | undefined): AlertDirection {
  return lastClose !== undefined && price <= lastClose ? "below" : "above";
}

export function isValidPriceAlert(value: unknown): value is PriceAlert {
  if (!isRecord(value)) return false;
  const { id, symbol, price, direction, active, createdAt } = value;
  return (
    typeof id === "string" &&
    typeof symbol === "string" &&
    ALERT_SYMBOL_PATTERN.test(symbol) &&
    isPositive(price) &&
    (direction === "above" || direction === "below") &&
    typeof active === "boolean" &&
    typeof createdAt === "number"
  );
}

/** An answer that does not say whether there is a list is a failure: the upload that follows would replace one. */
async function loadAlerts(): Promise<unknown> {
  const answer: unknown = await alertsApi.get();
  if (!isRecord(answer) || typeof answer.exists !== "boolean") throw new Error("no alert list");
  return answer.exists ? (answer.alerts ?? null) : undefined;
}

/** Fired ones can't be seen any more: only they make room. */
function withoutOldestFired(alerts: PriceAlert[], limit: number): PriceAlert[] {
  let surplus = alerts.length - limit;
  return alerts.filter((alert) => alert.active || surplus-- <= 0);
}

function validAlerts(list: unknown): PriceAlert[] {
  return Array.isArray(list) ? list.filter(isValidPriceAlert) : [];
}
