import { BrokerStore } from "../accounts/broker-store";
import { bindingForConnection } from "../accounts/connection-rules";
import { sameMarketIn } from "../accounts/symbols/symbol-records";
import { LINK_GROUPS } from "../link-groups";
import { readTexts, writeText } from "../storage/local-storage";
import { bindingOf } from "../trade-route/symbol-route";
import { isTradeableOn } from "../trade-route/tradability";
import type { Connection } from "../types";
import { chooseAccount, isAnsweredOtherwise, showInLinkGroup } from "../workspace/panel-links";
import { SymbolGroupStore } from "../workspace/symbol-groups-store";

/**
 * Changes the symbols of the link groups to this broker's names for them. Call this function only once for each broker,
 * when the user has chosen it for the first time and `symbols` in `BrokerStore` is its list. A group keeps its symbol and
 * account if the user has chosen another account in one of the group's order tickets.
 */
export function matchLinkGroups(active: Connection, resolved: Set<string>): void {
  resolved.add(active.id);
  saveResolvedBrokers(resolved);
  const { symbols, symbolNameSet } = BrokerStore.getState();
  const binding = bindingForConnection(active);
  for (const group of LINK_GROUPS) {
    const current = SymbolGroupStore.getState().groupSymbols[group];
    if (!current) continue;
    const isAnswered = isAnsweredOtherwise(group, current, active.id);
    if (symbolNameSet.has(current.toUpperCase())) {
      const isChosen = bindingOf(current, { ...BrokerStore.getState(), place: group }) !== undefined;
      if (!isChosen && !isAnswered) chooseAccount(group, current, binding);
      continue;
    }
    const listed = sameMarketIn(symbols, current);
    if (listed && !isAnswered) showInLinkGroup(group, listed.name, binding);
    if (!listed && group === "blue") showFirstSymbol(active);
  }
}

/**
 * Shows a symbol of the chosen broker in the blue group, because the broker doesn't offer the group's symbol. The user
 * hasn't chosen this symbol. So if another account may trade it, too, the order ticket asks which account to use, now and
 * later. Otherwise, the user's next order for this symbol could go to the wrong account.
 */
function showFirstSymbol(active: Connection): void {
  const { symbols, connections, symbolsByConnection } = BrokerStore.getState();
  // An exchange's list begins with a coin that has no chart.
  const usual = active.platform === "crypto" ? sameMarketIn(symbols, "BTCUSD") : undefined;
  const first = usual ?? symbols.find(({ visible }) => visible === true) ?? symbols[0];
  if (!first) return;
  const isElsewhere = connections.some(
    (other) => other.id !== active.id && isTradeableOn(other, first.name, symbolsByConnection) !== "nein",
  );
  showInLinkGroup("blue", first.name, isElsewhere ? undefined : bindingForConnection(active));
}

/** The ids of all connections that were passed to `matchLinkGroups`, so that it runs only once for each. */
const RESOLVED_BROKERS_KEY = "brantel-broker-aufgeloest-v1";

export const readResolvedBrokers = () => readTexts(RESOLVED_BROKERS_KEY);

function saveResolvedBrokers(ids: ReadonlySet<string>): void {
  writeText(RESOLVED_BROKERS_KEY, JSON.stringify([...ids]));
}
