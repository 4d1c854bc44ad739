import type { BridgeAccountEvent, BridgePositionsEvent, Tick, TickSubscription } from "../../../src/page-api/types";
import { normalizeTicks } from "../prices/ticks-normalize";
import { type BridgeData, connectionsOf, idOfBridgeData } from "../server/bridge-routes";
import { type Listener, SharedPush } from "../shared-push";
import { isServed } from "./account-figures";
import { relayBridgePrices } from "./bridge-data";

const bridge = () => window.terminal?.bridge;

const ticks = new SharedPush<Tick>((listener) => bridge()?.onTick?.(listener));
const positions = new SharedPush<BridgePositionsEvent>((listener) => bridge()?.onPositions?.(ofAnAccount(listener)));
const accounts = new SharedPush<BridgeAccountEvent>((listener) => bridge()?.onAccount?.(ofAnAccount(listener)));

/** Skips events without a connection id, because they would appear as an account of their own. */
const ofAnAccount =
  <T extends { connection_id: string }>(listener: Listener<T>): Listener<T> =>
  (event) => {
    if (typeof event?.connection_id === "string" && event.connection_id !== "") listener(event);
  };

/**
 * Calls `listener` with every price of every connection, from the local bridge program and from the server. The prices
 * are unchecked and frequent. So the listener must filter first, ignore prices that aren't above 0, and do very little.
 */
export function addTickListener(listener: Listener<Tick>): () => void {
  const remove = ticks.add(listener);
  switchRelay();
  return () => {
    remove();
    switchRelay();
  };
}

export const addPositionsListener = (listener: Listener<BridgePositionsEvent>) => positions.add(listener);
export const addAccountListener = (listener: Listener<BridgeAccountEvent>) => accounts.add(listener);

// The symbols that each subscriber needs. Store them here, because the bridge program forgets them when it ends.
const wanted = new Map<string, TickSubscription>();
let watchesBridge = false;

/** Subscribes to the prices of these symbols. They replace the earlier symbols of `subscriber` for this connection. */
export async function requestTickSubscription(
  connectionId: string,
  symbols: readonly string[],
  priority: TickSubscription["priority"] = "active",
  subscriber: string,
): Promise<void> {
  const subscription = { connection_id: connectionId, symbols: [...symbols], priority, subscriber };
  const key = JSON.stringify([connectionId, subscriber]);
  if (symbols.length > 0) wanted.set(key, subscription);
  else wanted.delete(key);
  renewWithBridge();
  await send(subscription);
}

/** Sends all subscriptions again whenever the bridge program has started, because it would otherwise send no prices. */
function renewWithBridge(): void {
  if (watchesBridge) return;
  try {
    watchesBridge = Boolean(
      bridge()?.onState?.((state) => {
        if (state === "running") for (const subscription of wanted.values()) void send(subscription);
      }),
    );
  } catch {
    watchesBridge = false;
  }
}

async function send(subscription: TickSubscription): Promise<void> {
  try {
    await bridge()?.subscribeTicks?.(subscription);
  } catch {
    // Ignore the error, because all subscriptions are sent again when the bridge program has started.
  }
}

let relayedIds: ReadonlySet<string> = new Set();
let endRelay: (() => void) | null = null;

/** Sets the accounts that only the server can reach. Their prices come from the server's bridge data. */
export function setRelayedTickConnections(ids: Iterable<string>): void {
  relayedIds = new Set(ids);
  switchRelay();
}

function switchRelay(): void {
  const isNeeded = relayedIds.size > 0 && ticks.size > 0;
  if (isNeeded === (endRelay !== null)) return;
  endRelay?.();
  endRelay = isNeeded ? relayBridgePrices(relayTicks) : null;
}

function relayTicks(data: BridgeData): void {
  for (const entry of connectionsOf(data)) {
    const id = idOfBridgeData(entry);
    // While the server can't reach an account, it repeats the account's last known prices. Skip these outdated prices.
    if (!id || !entry.ticks || !relayedIds.has(id) || !isServed(entry)) continue;
    for (const [symbol, { bid, ask }] of normalizeTicks(entry.ticks))
      ticks.send({ connection_id: id, symbol, bid, ask, time: null });
  }
}
