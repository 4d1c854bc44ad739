import type { TerminalApi } from "../../../src/page-api/terminal";
import { createStore } from "../storage/create-store";
import { useHostValue } from "../use-host-value";
import { useLasting } from "../use-lasting";
import { BrokerStore, useConnections } from "./broker-store";
import { SymbolListsStore } from "./symbols/symbol-lists";

/**
 * Whether it is known which accounts the user has, and what they list. "coming": in a moment. "silent": the server has not
 * said yet what he has there. That an account isn't listed means only where all is "known" that he has none.
 */
export type AccountsKnown = "coming" | "silent" | "known";

/** What the server has said of them. */
export const ServerAccountsStore = createStore<{ known: AccountsKnown }>(() => ({ known: "coming" }));

/** Of the bridge, and of accounts on this computer, that will be there in a moment. */
const COMING: readonly (string | null)[] = ["starting", "crashed", "reconnecting"];
/** From a bridge that runs to its accounts in the page, and from these to their lists. */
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

/** Which text to show where `none` would say that there is no account. */
export const noAccountText = (known: AccountsKnown, none: string): string => (known === "known" ? none : TEXTS[known]);
