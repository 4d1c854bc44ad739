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
import { treatAsOtherAccount } from "./identity";
import { clearCryptoCatalogue } from "./symbols/crypto-catalogue";
import { cancelAllSymbolLoads } from "./symbols/symbol-lists";

const SERVER_PATIENCE_MS = 3000;

/** The MetaTrader accounts and exchanges that the server has listed recently. One bad answer doesn't remove them. */
let mtMemory: RememberedConnection[] = [];
let cryptoMemory: RememberedConnection[] = [];
/** The ids of all accounts that the server has reached since the sign-in. */
const reached = new Set<string>();
/**
 * True once the server has sent the list of the user's MetaTrader accounts (`mt`) or exchanges (`crypto`) since the
 * sign-in, even an empty list.
 */
let heard = { mt: false, crypto: false };
let generation = 0;
let calls = 0;
let appliedCall = 0;
let answeredCall = 0;
let lastMerged: Connection[] = [];
let keptId: string | null = null;

/**
 * Loads all accounts and exchanges that the user can trade on. They come from the local bridge program, the server's
 * bridge data and the server's list of exchanges. Never rejects. If a newer call was faster, or another user has signed
 * in, resolves to the latest list.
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
    // Don't let a local account wait for a slow server. Accounts that arrive later will be in the next list.
    await Promise.race([answers, wait(SERVER_PATIENCE_MS)]);
    if (overtaken()) return lastMerged;
  }
  const isHeard = !window.terminal?.api || (heard.mt && heard.crypto);
  ServerAccountsStore.setState({ known: isHeard ? "known" : "silent" });
  const server = [...mtMemory, ...cryptoMemory].map((entry) => entry.conn);

  appliedCall = call;
  for (const { id, state } of server) if (state === "connected") reached.add(id);
  lastMerged = mergeConnectionLists(local, server, reached);
  const localIds = new Set(local.map((connection) => connection.id));
  // Some of the server's accounts aren't in the merged list, because a local account has the same label. Include them
  // here, because only the server has prices for their ids.
  const relayed = server.filter(({ id, platform }) => platform !== "crypto" && !localIds.has(id));
  setRelayedTickConnections(relayed.map((connection) => connection.id));
  return lastMerged;
}

/**
 * Call after the user has removed an account. Answers to earlier requests are ignored, because they may still contain
 * the account.
 */
export function forgetConnection(id: string): void {
  const isOther = ({ conn }: RememberedConnection) => conn.id !== id;
  mtMemory = mtMemory.filter(isOther);
  cryptoMemory = cryptoMemory.filter(isOther);
  reached.delete(id);
  answeredCall = calls + 1;
  BrokerStore.getState().forgetChoice(id);
  treatAsOtherAccount(id);
}

/** Sets the account that the user chose. `loadConnections` keeps this account even if the server stops listing it. */
export function setPreferredConnectionId(id: string | null): void {
  keptId = id;
}

/** Compare this number before and after a request. If it differs, a user has signed in or out, so ignore the answer. */
export const connectionMemoryGeneration = (): number => generation;

/** Call when the user signs out or another user signs in. Deletes all data about the former user's accounts. */
export function resetConnectionMemory(): void {
  mtMemory = [];
  cryptoMemory = [];
  reached.clear();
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
