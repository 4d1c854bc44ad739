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

/** What names no account would stand in the lists as one. */
const ofAnAccount =
  <T extends { connection_id: string }>(listener: Listener<T>): Listener<T> =>
  (event) => {
    if (typeof event?.connection_id === "string" && event.connection_id !== "") listener(event);
  };

/**
 * Hands on every tick of every connection, from the local bridge and from the server's relay, unchanged: the listener
 * filters first, ignores prices not above 0 and does next to nothing per tick.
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

// What each view last asked for; the bridge forgets it with its process.
const wanted = new Map<string, TickSubscription>();
let watchesBridge = false;

/** The complete list of symbols that this subscriber needs on the connection now; an empty one ends its request. */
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

/** A bridge that starts (again) knows none of the lists: without them the prices would stand still. */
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
    // Sent again when the bridge runs.
  }
}

let relayedIds: ReadonlySet<string> = new Set();
let endRelay: (() => void) | null = null;

/** The accounts that only the server sees: their prices come from its bridge data. */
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
    // Of an account that it has lost, the server repeats the last prices for ever.
    if (!id || !entry.ticks || !relayedIds.has(id) || !isServed(entry)) continue;
    for (const [symbol, { bid, ask }] of normalizeTicks(entry.ticks))
      ticks.send({ connection_id: id, symbol, bid, ask, time: null });
  }
}
