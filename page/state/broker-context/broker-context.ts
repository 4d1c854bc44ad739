import { useEffect } from "react";
import type { TerminalApi } from "../../../src/page-api/terminal";
import { BrokerStore } from "../accounts/broker-store";
import { isLocalMtConnection } from "../accounts/connection-rules";
import {
  connectionMemoryGeneration,
  loadConnections,
  resetConnectionMemory,
  sessionKey,
  setPreferredConnectionId,
} from "../accounts/connections";
import { holdSymbolLoad } from "../accounts/symbols/symbol-list-status";
import { readBrokerChoice, writeBrokerChoice } from "../broker-choice";
import { startPoll } from "../poll";
import type { Connection } from "../types";
import { BrokerSymbols } from "./broker-symbols";
import { applyBrokerChoice, chooseActiveBroker } from "./choose-broker";
import { matchLinkGroups, readResolvedBrokers } from "./match-link-groups";

const POLL_MS = 5000;
const BRIDGE_CHANGE_MS = 150;
/**
 * How long the first automatic choice of an account waits for a MetaTrader account on this computer to connect. Without
 * this wait, the program would choose the account that connects first, which can be another one at each start.
 */
const FIRST_CHOICE_MS = 3000;

/** Clears all data about the user's accounts when the user signs out, when another user signs in, and on unmount. */
export function useResetBrokerOnUserChange(authenticated: boolean, userId: string | null, reset: () => void): void {
  const key = sessionKey(authenticated, userId);
  useEffect(
    () => () => {
      resetConnectionMemory();
      reset();
    },
    [key, reset],
  );
}

/** Restores the user's stored choices, and stores every later one. Returns a function that stops the storing. */
export function keepBrokerChoice(userId: string): () => void {
  const remembered = readBrokerChoice(userId);
  if (remembered) BrokerStore.setState(remembered);
  return BrokerStore.subscribe(({ preferredBrokerId, bindings }, before) => {
    if (preferredBrokerId === before.preferredBrokerId && bindings === before.bindings) return;
    // Keep choices that have arrived from the user's other computers: they are in the storage, but not in
    // `BrokerStore`.
    const stored = Object.entries(readBrokerChoice(userId)?.bindings ?? {});
    const added = stored.filter(([key]) => !Object.hasOwn(before.bindings, key));
    writeBrokerChoice(userId, { preferredBrokerId, bindings: { ...Object.fromEntries(added), ...bindings } });
  });
}

/** Keeps accounts, symbols and the active broker in `BrokerStore` up to date. Returns a function that stops this. */
export function startBrokerContext(): () => void {
  let live = true;
  const lists = new BrokerSymbols();
  const resolved = readResolvedBrokers();
  let lastConnections: Connection[] | null = null;
  let lastStates = "";
  let lastActive: Connection | null = null;
  let isEarly = true;
  // While `isEarly` is true, keep the trade panel from choosing an account, because another account may still connect.
  const release = holdSymbolLoad();
  const endWait = () => {
    isEarly = false;
    release();
  };

  // `follow` changes the store, and each change calls `follow` again before the first call has ended. So every step
  // reads the store again, and updates its variables before it changes the store.
  const follow = () => {
    const { connections } = BrokerStore.getState();
    if (connections !== lastConnections) {
      lastConnections = connections;
      const states = connections.map(({ id, state }) => JSON.stringify([id, state === "connected"])).sort();
      if (states.join() !== lastStates) {
        lastStates = states.join();
        lists.followConnections(connections);
      }
    }
    const { activeBroker } = BrokerStore.getState();
    if (activeBroker !== lastActive) {
      lastActive = activeBroker;
      lists.followActive(activeBroker);
    }
    const now = BrokerStore.getState();
    const active = now.activeBroker;
    if (active && now.activeBrokerGrund === "wahl" && now.symbols.length > 0)
      if (lists.owner === active.id && !resolved.has(active.id)) matchLinkGroups(active, resolved);
  };

  const poll = async () => {
    const generation = connectionMemoryGeneration();
    setPreferredConnectionId(BrokerStore.getState().preferredBrokerId);
    const list = await loadConnections();
    if (!live || generation !== connectionMemoryGeneration()) return;
    BrokerStore.getState().setConnections(list);
    if (list.some((account) => isLocalMtConnection(account) && account.state === "connected")) endWait();
    choose();
  };
  const choose = () => {
    const state = BrokerStore.getState();
    const { connections: list, activeBroker: cur, preferredBrokerId: preferredId, activeBrokerGrund: grund } = state;
    if (isEarly && !cur && !preferredId) return;
    applyBrokerChoice(chooseActiveBroker({ list, cur, preferredId, grund, heldId: state.heldBrokerId }), state);
  };
  const patience = setTimeout(() => {
    endWait();
    choose();
  }, FIRST_CHOICE_MS);

  const unsubscribe = BrokerStore.subscribe((now, last) => {
    follow();
    // "chart" means that the trade panel's account is the active broker. If the panel has no account any more, choose
    // the active broker here at once, without waiting for the next poll.
    if (now.activeBrokerGrund === "notnagel" && last.activeBrokerGrund === "chart") choose();
  });
  follow();
  const end = window.terminal ? pollConnections(poll, window.terminal) : undefined;
  return () => {
    live = false;
    clearTimeout(patience);
    release();
    end?.();
    unsubscribe();
    lists.stop();
  };
}

function pollConnections(ask: () => Promise<void>, { bridge }: TerminalApi): () => void {
  const poll = startPoll({ everyMs: POLL_MS, ask, worksOffline: true });
  // Show newly connected accounts without waiting for the next poll. The short delay combines the messages of several
  // accounts that connect together into one request.
  let soon: ReturnType<typeof setTimeout> | undefined;
  const unfollow = bridge.onStatus(() => {
    clearTimeout(soon);
    soon = setTimeout(poll.askNow, BRIDGE_CHANGE_MS);
  });
  return () => {
    poll.end();
    clearTimeout(soon);
    unfollow();
  };
}
