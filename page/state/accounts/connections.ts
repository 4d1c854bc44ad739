import { refusalOf } from "../../../src/page-api/refusal";
import { bridgeApi } from "../server/bridge-routes";
import { cryptoConnectionsApi } from "../server/crypto-routes";
import type { Connection } from "../types";
import { wait } from "../wait";
import { ServerAccountsStore } from "./accounts-known";
import { setRelayedTickConnections } from "./bridge-pushes";
import { BrokerStore } from "./broker-store";
import {
  applyAvailabilityMemory,
  bridgeDataConnections,
  type ConnectionListOutcome,
  localBridgeConnections,
  mergeConnectionLists,
  parseCryptoConnections,
  type RememberedConnection,
} from "./connections-merge";
import { takeForAnother } from "./identity";
import { clearCryptoCatalogue } from "./symbols/crypto-catalogue";
import { cancelAllSymbolLoads } from "./symbols/symbol-lists";

const SERVER_PATIENCE_MS = 3000;

/** What each server source offered last, so that an entry does not vanish with one bad answer. */
let mtMemory: RememberedConnection[] = [];
let cryptoMemory: RememberedConnection[] = [];
/** Whether each has answered since the user came. */
let heard = { mt: false, crypto: false };
let generation = 0;
let calls = 0;
let appliedCall = 0;
let answeredCall = 0;
let lastMerged: Connection[] = [];
let keptId: string | null = null;

/**
 * Every account and exchange the user can trade on, from the local bridge, the server's bridge data and the server's
 * exchange accounts. Never fails; a call that a newer one or a change of user overtook answers the last list.
 */
export async function loadConnections(): Promise<Connection[]> {
  const started = generation;
  const call = ++calls;
  const overtaken = () => started !== generation || call < appliedCall;

  const local = await localConnections();
  if (overtaken()) return lastMerged;
  if (window.terminal?.api) {
    const answers = Promise.all([
      outcomeOf(() => bridgeApi.data().then(bridgeDataConnections)),
      outcomeOf(() => cryptoConnectionsApi.connections().then(parseCryptoConnections)),
    ]).then(([mt, crypto]) => {
      if (started !== generation || call < answeredCall) return;
      answeredCall = call;
      heard = { mt: heard.mt || mt.art !== "fehler", crypto: heard.crypto || crypto.art !== "fehler" };
      mtMemory = applyAvailabilityMemory(mtMemory, mt, keptId);
      cryptoMemory = applyAvailabilityMemory(cryptoMemory, crypto, keptId);
    });
    // An account on this computer doesn't wait for a silent server. What comes later is in the next list.
    await Promise.race([answers, wait(SERVER_PATIENCE_MS)]);
    if (overtaken()) return lastMerged;
  }
  const isHeard = !window.terminal?.api || (heard.mt && heard.crypto);
  ServerAccountsStore.setState({ known: isHeard ? "known" : "silent" });
  const server = [...mtMemory, ...cryptoMemory].map((entry) => entry.conn);

  appliedCall = call;
  lastMerged = mergeConnectionLists(local, server);
  const localIds = new Set(local.map((connection) => connection.id));
  // Also an account that a local one replaced by its label stays here: its id is known to the server only.
  const relayed = server.filter(({ id, platform }) => platform !== "crypto" && !localIds.has(id));
  setRelayedTickConnections(relayed.map((connection) => connection.id));
  return lastMerged;
}

/** For what the user has removed: it is gone, not away. Lists that were asked for before may still name it. */
export function forgetConnection(id: string): void {
  const isOther = ({ conn }: RememberedConnection) => conn.id !== id;
  mtMemory = mtMemory.filter(isOther);
  cryptoMemory = cryptoMemory.filter(isOther);
  answeredCall = calls + 1;
  BrokerStore.getState().forgetChoice(id);
  takeForAnother(id);
}

/** The user's own choice is never dropped from the list, however long it is missing. */
export function setPreferredConnectionId(id: string | null): void {
  keptId = id;
}

/** Differs before and after a load when the user changed meanwhile. */
export const connectionMemoryGeneration = (): number => generation;

/** For a change of user: nothing of the former one's accounts may reach the next. */
export function resetConnectionMemory(): void {
  mtMemory = [];
  cryptoMemory = [];
  heard = { mt: false, crypto: false };
  ServerAccountsStore.setState({ known: "coming" });
  generation++;
  keptId = null;
  lastMerged = [];
  cancelAllSymbolLoads();
  clearCryptoCatalogue();
}

export const sessionKey = (authenticated: boolean, userId: string | null | undefined): string =>
  `${authenticated ? 1 : 0}:${userId ?? ""}`;

async function localConnections(): Promise<Connection[]> {
  try {
    const status = await window.terminal?.bridge?.getStatus();
    return localBridgeConnections(status?.connections);
  } catch {
    return [];
  }
}

async function outcomeOf(load: () => Promise<ConnectionListOutcome>): Promise<ConnectionListOutcome> {
  try {
    return await load();
  } catch (error) {
    const status = refusalOf(error)?.status;
    return { art: "fehler", grund: status === 401 || status === 403 ? "auth" : "transient" };
  }
}
