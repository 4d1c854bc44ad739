import { showInChart } from "../chart/open-charts";
import { BrokerSymbolListsStore } from "../feeds/chart-data/broker-symbol-lists-store";
import { findBrokerSymbolMatch } from "../feeds/chart-data/broker-symbols";
import { COACH_MENU_COMMANDS, parseCoachCommand } from "../info/coach/coach-command";
import { BrokerStore } from "../state/accounts/broker-store";
import { FavoritesStore } from "../state/workspace/favorites-store";
import { handleMenuCommand } from "./menu-commands";

/**
 * Runs a command that the coach has suggested. The command arrives in an event that any part of the page can send, so
 * it is checked again.
 */
export function runCoachAction(command: unknown): void {
  if (typeof command !== "string") return;
  if (COACH_MENU_COMMANDS.has(command)) handleMenuCommand(command);
  else {
    const action = parseCoachCommand(command);
    if (action?.art === "favorites.add") FavoritesStore.getState().add(asListed(action.symbol));
    if (action?.art === "chart.open") showInChart(asListed(action.symbol), action.tf);
  }
}

/**
 * Returns the symbol as an account writes it, such as EURUSD.m. The coach's commands are in upper case, but an order
 * ticket gets prices only under the account's own name.
 */
function asListed(symbol: string): string {
  const { lists } = BrokerSymbolListsStore.getState();
  const match = findBrokerSymbolMatch(symbol, lists, BrokerStore.getState().activeBroker?.id);
  return match?.exact ? match.brokerSymbol : symbol;
}
