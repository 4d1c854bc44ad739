import { chartInUse, showInGroup } from "../chart/open-charts";
import { BrokerStore } from "../state/accounts/broker-store";
import { bindingForConnection } from "../state/accounts/connection-rules";
import { bindingOf } from "../state/trade-route/symbol-route";
import type { LinkGroup, SymbolBinding } from "../state/types";
import { sendEvent } from "../state/window-events";
import { chooseAccount, isAnsweredOtherwise, placeOf, showInLinkGroup } from "../state/workspace/panel-links";
import type { WatchRow } from "./watch-rows";

/** Shows the row's symbol in all panels of a link group, and chooses the account for it. */
export function openRow(row: WatchRow, group: LinkGroup): void {
  if (group !== "none") showInLinkGroup(group, ...tradedAt(group, row));
}

export function openRowInChart(row: WatchRow, group: LinkGroup): void {
  const [symbol, account] = tradedAt(group === "none" ? placeOf(chartInUse()?.panelId ?? "") : group, row);
  showInGroup(symbol, group, account);
}

export function openRowInTrade(row: WatchRow): void {
  const [symbol, account] = tradedAt(placeOf("trade"), row);
  sendEvent("brantel:open-panel", { id: "trade", symbol, account });
}

/**
 * Returns the symbol's name at the row's account, and this account. If the row has no account, or if the user has
 * chosen another account for the symbol, returns only a name, so that the user's choice stays.
 */
function tradedAt(place: string, { symbol, account }: WatchRow): [name: string, account?: SymbolBinding] {
  const { connections, bindings } = BrokerStore.getState();
  const boundId = bindingOf(symbol, { bindings, connections, place })?.connectionId;
  // If the user has already chosen another account for this symbol, keep that choice, even if the chosen account is
  // disconnected.
  const isElsewhere = boundId !== undefined && boundId !== account?.connectionId;
  const connection = isElsewhere ? undefined : connections.find(({ id }) => id === account?.connectionId);
  if (!account || !connection) return [symbol];
  // If an order ticket has asked the user for this symbol's account, and the user has chosen another account than the
  // row's, keep that choice. The row's account only provides the price in the watchlist.
  const answered = [symbol, account.name].find((name) => isAnsweredOtherwise(place, name, account.connectionId));
  if (answered !== undefined) return [answered];
  const chosen = bindingForConnection(connection);
  // The symbol can have another name at the account than in the watchlist. Store the choice under both names, because
  // panels look up the account's name, and the watchlist looks up its own.
  if (account.name !== symbol) chooseAccount(place, symbol, chosen);
  return [account.name, chosen];
}
