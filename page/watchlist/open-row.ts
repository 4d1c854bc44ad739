import { chartInUse, showInGroup } from "../chart/open-charts";
import { BrokerStore } from "../state/accounts/broker-store";
import { bindingForConnection } from "../state/accounts/connection-rules";
import { readTradeChoices } from "../state/trade-choices";
import { bindingOf } from "../state/trade-route/symbol-route";
import type { LinkGroup, SymbolBinding } from "../state/types";
import { sendEvent } from "../state/window-events";
import { chooseAccount, placeOf, showInLinkGroup } from "../state/workspace/panel-links";
import type { WatchRow } from "./watch-rows";

/** Brings the row's symbol to all panels of a group, with the account that trades it. */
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

/** What the account that trades the symbol calls it, and that account where there is one. */
function tradedAt(place: string, { symbol, account }: WatchRow): [name: string, account?: SymbolBinding] {
  const { connections, bindings } = BrokerStore.getState();
  const boundId = bindingOf(symbol, { bindings, connections, place })?.connectionId;
  // While the account that trades the symbol is away, the panels ask before another one does.
  const isElsewhere = boundId !== undefined && boundId !== account?.connectionId;
  const connection = isElsewhere ? undefined : connections.find(({ id }) => id === account?.connectionId);
  if (!account || !connection) return [symbol];
  // The row has the account for its price; the user may have told a ticket there another one.
  const answered = [symbol, account.name].find((name) => isAnsweredOtherwise(place, name, account.connectionId));
  if (answered !== undefined) return [answered];
  const chosen = bindingForConnection(connection);
  // The panels look up the account's name, the list its own.
  if (account.name !== symbol) chooseAccount(place, symbol, chosen);
  return [account.name, chosen];
}

const isAnsweredOtherwise = (place: string, symbol: string, connectionId: string): boolean =>
  Object.entries(readTradeChoices()).some(
    ([panelId, { [symbol]: answer = connectionId }]) => placeOf(panelId) === place && answer !== connectionId,
  );
