import { BrokerStore } from "../accounts/broker-store";
import { bindingForConnection } from "../accounts/connection-rules";
import { sameMarketIn } from "../accounts/symbols/symbol-records";
import { LINK_GROUPS } from "../link-groups";
import { readTexts, writeText } from "../storage/local-storage";
import { bindingOf } from "../trade-route/symbol-route";
import type { Connection } from "../types";
import { chooseAccount, showInLinkGroup } from "../workspace/panel-links";
import { SymbolGroupStore } from "../workspace/symbol-groups-store";

/**
 * Changes the symbols of the link groups to this broker's names for them. Call this function only once for each broker,
 * when the user has chosen it for the first time and `symbols` in `BrokerStore` is its list.
 */
export function matchLinkGroups(active: Connection, resolved: Set<string>): void {
  resolved.add(active.id);
  saveResolvedBrokers(resolved);
  const { symbols, symbolNameSet } = BrokerStore.getState();
  const binding = bindingForConnection(active);
  for (const group of LINK_GROUPS) {
    const current = SymbolGroupStore.getState().groupSymbols[group];
    if (!current) continue;
    if (symbolNameSet.has(current.toUpperCase())) {
      if (!bindingOf(current, { ...BrokerStore.getState(), place: group })) chooseAccount(group, current, binding);
      continue;
    }
    const listed =
      sameMarketIn(symbols, current) ??
      (group === "blue" && (symbols.find(({ visible }) => visible === true) ?? symbols[0]));
    if (!listed) continue;
    showInLinkGroup(group, listed.name, binding);
  }
}

/** The ids of all connections that were passed to `matchLinkGroups`, so that it runs only once for each. */
const RESOLVED_BROKERS_KEY = "brantel-broker-aufgeloest-v1";

export const readResolvedBrokers = () => readTexts(RESOLVED_BROKERS_KEY);

function saveResolvedBrokers(ids: ReadonlySet<string>): void {
  writeText(RESOLVED_BROKERS_KEY, JSON.stringify([...ids]));
}
