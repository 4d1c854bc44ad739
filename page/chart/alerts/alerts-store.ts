import { isRecord } from "../../../src/page-api/is-record";
import { storedNameOf } from "../../state/accounts/symbols/instrument";
import { newClientId } from "../../state/client-id";
import { isPositive } from "../../state/numbers";
import { alertsApi } from "../../state/server/user-routes";
import { createPersistedStore } from "../../state/storage/create-store";
import { registerServerCopy } from "../../state/storage/server-copies";
import { listCopy } from "../../state/sync/list-copy";
import { worldTime } from "../../state/when";

export type AlertDirection = "above" | "below";

/** An alert that notifies the user when the market price crosses a level. */
export interface PriceAlert {
  id: string;
  symbol: string;
  price: number;
  /** The alert fires when the price rises to the level ("above"), or falls to the level ("below"). */
  direction: AlertDirection;
  /** True until the alert has fired. */
  active: boolean;
  /** The time of creation, in UTC ms. */
  createdAt: number;
  triggeredAt?: number;
  triggeredPrice?: number;
}

export const ALERT_SYMBOL_PATTERN = /^[A-Za-z0-9._/-]{1,32}$/;
const MAX_ALERTS = 100;

interface AlertsState {
  /** The user's alerts, the oldest first. */
  alerts: PriceAlert[];
  /**
   * Increases with each change made on this computer, which starts an upload. Alerts that come from the server don't
   * increase it, because they needn't be uploaded.
   */
  dirtyCounter: number;
  /**
   * Returns the id of the new alert. Returns null if the symbol or price is invalid, or if too many alerts are active.
   */
  addAlert(symbol: string, price: number, direction: AlertDirection): string | null;
  removeAlert(id: string): void;
  /**
   * Moves an alert to a new price. If this price is on the other side of the market price, pass the new direction too.
   * Otherwise, the alert would fire only after the market price has crossed the level and returned.
   */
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
        const symbol = storedNameOf(name.trim());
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
    // If an alert has fired on one computer at its old price, but was moved on another one, keep the moved alert,
    // because it is still active.
    choose: (ours, theirs) => (ours.active ? ours : theirs),
    route: { load: loadAlerts, save: (alerts) => alertsApi.put(alerts as PriceAlert[]) },
    delayMs: 2_000,
  }),
);

/**
 * Returns whether the market price must rise ("above") or fall ("below") to reach an alert at this price. `lastClose`
 * is the market price, or undefined if the chart has no candles.
 */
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

/**
 * Loads the server's list of alerts. Returns undefined if the server has none. Throws if the response doesn't say
 * whether a list exists. If such a response counted as "no list", the next upload could overwrite an existing list.
 */
async function loadAlerts(): Promise<unknown> {
  const answer: unknown = await alertsApi.get();
  if (!isRecord(answer) || typeof answer.exists !== "boolean") throw new Error("no alert list");
  return answer.exists ? (answer.alerts ?? null) : undefined;
}

/** Removes the oldest fired alerts until `limit` alerts are left. Active alerts always stay. */
function withoutOldestFired(alerts: PriceAlert[], limit: number): PriceAlert[] {
  let surplus = alerts.length - limit;
  return alerts.filter((alert) => alert.active || surplus-- <= 0);
}

function validAlerts(list: unknown): PriceAlert[] {
  return Array.isArray(list) ? list.filter(isValidPriceAlert) : [];
}
