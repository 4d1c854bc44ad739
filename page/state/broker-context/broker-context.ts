import { useEffect } from "react";
import type { TerminalApi } from "../../../src/page-api/terminal";
import { BrokerStore } from "../accounts/broker-store";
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
/** So long the first automatic choice waits for an account of this computer: the next start must make the same one. */
const FIRST_CHOICE_MS = 3000;

/** Clears what is known of the former user's accounts when the user changes, and when the view goes. */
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

/** Brings the user's remembered choice back and writes every later one. Answers the function that stops the writing. */
export function keepBrokerChoice(userId: string): () => void {
  const remembered = readBrokerChoice(userId);
  if (remembered) BrokerStore.setState(remembered);
  return BrokerStore.subscribe(({ preferredBrokerId, bindings }, before) => {
    if (preferredBrokerId === before.preferredBrokerId && bindings === before.bindings) return;
    // What came from his other computers since the start lies in the storage alone.
    const stored = Object.entries(readBrokerChoice(userId)?.bindings ?? {});
    const added = stored.filter(([key]) => !Object.hasOwn(before.bindings, key));
    writeBrokerChoice(userId, { preferredBrokerId, bindings: { ...Object.fromEntries(added), ...bindings } });
  });
}

/** Answers the function that ends it. */
export function startBrokerContext(): () => void {
  let live = true;
  const lists = new BrokerSymbols();
  const resolved = readResolvedBrokers();
  let lastConnections: Connection[] | null = null;
  let lastStates = "";
  let lastActive: Connection | null = null;
  let isEarly = true;
  // The trade panel, too, takes no account by itself while another one may be on its way.
  const release = holdSymbolLoad();
  const endWait = () => {
    isEarly = false;
    release();
  };

  // Setting the store calls this again from within: every step reads the store anew and remembers before it acts.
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
    if (list.some((account) => account.local && account.platform !== "crypto" && account.state === "connected"))
      endWait();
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
    // The trade panel has handed its account back.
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
  // An account that the bridge has just connected should not wait for the next round; several come in one go.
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
