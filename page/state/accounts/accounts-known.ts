import type { TerminalApi } from "../../../src/page-api/terminal";
import { createStore } from "../storage/create-store";
import { useHostValue } from "../use-host-value";
import { useLasting } from "../use-lasting";
import { BrokerStore, useConnections } from "./broker-store";
import { SymbolListsStore } from "./symbols/symbol-lists";

/**
 * Whether the page knows all accounts of the user and their symbols:
 * - "coming": The accounts or their symbols are still being loaded.
 * - "silent": The server hasn't answered, so nobody knows when its accounts will be known.
 * - "known": Yes. Only now does a missing account mean that the user doesn't have it.
 */
export type AccountsKnown = "coming" | "silent" | "known";

/** Whether the server has listed the user's accounts. */
export const ServerAccountsStore = createStore<{ known: AccountsKnown }>(() => ({ known: "coming" }));

/**
 * States after which the bridge program or an account will soon be connected. After a crash, for example, the main
 * process starts the bridge program again.
 */
const COMING: readonly (string | null)[] = ["starting", "crashed", "reconnecting"];
/**
 * The accounts count as known only when nothing has been starting or loading for this long. The bridge program's
 * accounts and their symbol lists appear a moment after the program has started.
 */
const SETTLE_MS = 2000;

const bridgeState = {
  ask: (terminal: TerminalApi) => terminal.bridge?.getState?.().then(({ state }) => state),
  push: (terminal: TerminalApi) => terminal.bridge?.onState,
};

export function useAccountsKnown(): AccountsKnown {
  const isBridgeComing = COMING.includes(useHostValue(bridgeState.ask, bridgeState.push));
  const connections = useConnections();
  const areSymbolsLoading = BrokerStore(({ symbolsLoading }) => symbolsLoading);
  const isListComing = SymbolListsStore(({ lists }) =>
    connections.some(({ id, state, platform }) => state === "connected" && platform !== "crypto" && !lists.has(id)),
  );
  const server = ServerAccountsStore(({ known }) => known);
  const isAccountComing = areSymbolsLoading || connections.some(({ state }) => COMING.includes(state));
  const isComing = isBridgeComing || isAccountComing || isListComing || server === "coming";
  return useLasting(SETTLE_MS, !isComing) ? server : "coming";
}

const TEXTS = { coming: "status.unknown", silent: "auth.serverSilent" };

/** Returns the key of the text to show if no account is listed: `none` only if it is certain that the user has none. */
export const noAccountText = (known: AccountsKnown, none: string): string => (known === "known" ? none : TEXTS[known]);
