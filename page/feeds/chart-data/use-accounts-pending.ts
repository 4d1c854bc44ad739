import { useEffect, useState } from "react";
import type { TerminalApi } from "../../../src/page-api/terminal";
import { BrokerStore } from "../../state/accounts/broker-store";
import { useHostValue } from "../../state/use-host-value";
import { BrokerSymbolListsStore } from "./broker-symbol-lists-store";

/** Of the bridge, and of accounts on this computer, that will be there in a moment. */
const COMING: readonly (string | null)[] = ["starting", "crashed", "reconnecting"];
/** From a bridge that runs to its accounts in the page, and from these to their lists. */
const SETTLE_MS = 2000;

const bridgeState = {
  ask: (terminal: TerminalApi) => terminal.bridge?.getState?.().then(({ state }) => state),
  push: (terminal: TerminalApi) => terminal.bridge?.onState,
};

/** Some account, or its list of symbols, is still on its way: nobody can say yet that none has a symbol. */
export function useAccountsPending(): boolean {
  const isBridgeComing = COMING.includes(useHostValue(bridgeState.ask, bridgeState.push));
  const isAccountComing = BrokerStore(
    ({ connections, symbolsLoading }) => symbolsLoading || connections.some(({ state }) => COMING.includes(state)),
  );
  const isListComing = BrokerSymbolListsStore((state) => state.loading);
  const isPending = isBridgeComing || isAccountComing || isListComing;
  const [isSettled, setIsSettled] = useState(false);
  useEffect(() => {
    setIsSettled(false);
    if (isPending) return;
    const timer = setTimeout(() => setIsSettled(true), SETTLE_MS);
    return () => clearTimeout(timer);
  }, [isPending]);
  return isPending || !isSettled;
}
