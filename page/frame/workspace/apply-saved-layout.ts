import type { ColourGroup } from "../../state/types";
import { sendEvent } from "../../state/window-events";
import { LINK_GROUP_ORDER, LINK_GROUPS, SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { storeLiveLayout } from "./live-layout";
import { SavedLayoutsStore, type SymbolSnapshot } from "./saved-layouts-store";

/** What the panels show now, to be saved with their arrangement. */
export function symbolSnapshot(withSymbols: boolean): SymbolSnapshot {
  const { groupSymbols, groupTimeframes, panelGroups, panelTimeframes, panelSymbols } = SymbolGroupStore.getState();
  const symbols = withSymbols ? { groupSymbols, panelSymbols } : { groupSymbols: {} };
  return { ...symbols, groupTimeframes, panelGroups, panelTimeframes };
}

/** Symbols, timeframes and groups come back in either mode, the arrangement only in the dock. */
export function applySavedLayout(layoutId: string): void {
  const layout = SavedLayoutsStore.getState().get(layoutId);
  if (!layout) return;
  const { groupSymbols, groupTimeframes, panelGroups, panelTimeframes, panelSymbols } = layout.symbolSnapshot ?? {};
  const { setGroupSymbol, setGroupTimeframe, setPanelGroup } = SymbolGroupStore.getState();
  if (layout.includesSymbols) for (const [group, symbol] of coloured(groupSymbols)) setGroupSymbol(group, symbol);
  for (const [group, timeframe] of coloured(groupTimeframes)) setGroupTimeframe(group, timeframe);
  for (const [panelId, group] of Object.entries(panelGroups ?? {}))
    if (LINK_GROUP_ORDER.includes(group)) setPanelGroup(panelId, group);
  // Of a panel that followed its group then, the timeframe of its own must go.
  if (panelTimeframes) SymbolGroupStore.setState({ panelTimeframes: textsIn(panelTimeframes) });
  if (layout.includesSymbols && panelSymbols) SymbolGroupStore.setState({ panelSymbols: textsIn(panelSymbols) });
  sendEvent("brantel:load-layout", { dockModel: layout.dockModel });
  storeLiveLayout();
}

const textsIn = (values: Record<string, unknown>): Record<string, string> =>
  Object.fromEntries(Object.entries(values).filter((entry): entry is [string, string] => typeof entry[1] === "string"));

function coloured(values: Partial<Record<string, string>> | undefined): [ColourGroup, string][] {
  return Object.entries(values ?? {}).filter(
    (entry): entry is [ColourGroup, string] =>
      LINK_GROUPS.includes(entry[0] as ColourGroup) && typeof entry[1] === "string",
  );
}
