import { showInGroup } from "../chart/open-charts";
import { BrokerStore } from "../state/accounts/broker-store";
import { bindingForConnection } from "../state/accounts/connection-rules";
import { bindingOf } from "../state/trade-route/symbol-route";
import type { LinkGroup } from "../state/types";
import { sendEvent } from "../state/window-events";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import type { WatchRow } from "./watch-rows";

/** Brings the row's symbol to all panels of a group, with the account that trades it. */
export function openRow(row: WatchRow, group: LinkGroup): void {
  if (group !== "none") SymbolGroupStore.getState().setGroupSymbol(group, bindRow(row));
}

export const openRowInChart = (row: WatchRow, group: LinkGroup): void => showInGroup(bindRow(row), group);

export const openRowInTrade = (row: WatchRow): void =>
  sendEvent("brantel:open-panel", { id: "trade", symbol: bindRow(row) });

/** Binds the symbol to the account that trades it. Answers what that one calls it. */
function bindRow({ symbol, account }: WatchRow): string {
  const known = BrokerStore.getState();
  const { connections, setBinding } = known;
  const boundId = bindingOf(symbol, known)?.connectionId;
  // While the account that trades the symbol is away, the panels ask before another one does.
  const isElsewhere = boundId !== undefined && boundId !== account?.connectionId;
  const connection = isElsewhere ? undefined : connections.find(({ id }) => id === account?.connectionId);
  const name = (connection && account?.name) ?? symbol;
  // The panels look up the account's name, the list its own. Both first: else they would ask another account for a moment.
  if (connection) for (const bound of new Set([name, symbol])) setBinding(bound, bindingForConnection(connection));
  return name;
}
