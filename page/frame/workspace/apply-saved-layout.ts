import { LINK_GROUPS } from "../../state/link-groups";
import { textOrNull } from "../../state/numbers";
import type { ColourGroup } from "../../state/types";
import { sendEvent } from "../../state/window-events";
import { LINK_GROUP_ORDER, SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { keepFormerArrangement, noteBuilt } from "./former-arrangement";
import { replaceWorkspace, storeLiveLayout } from "./live-layout";
import { panelsFromDockModel } from "./panel-records";
import { FORMER_ID, type SavedLayout, SavedLayoutsStore } from "./saved-layouts-store";

export function applySavedLayout(layoutId: string): void {
  const layout = SavedLayoutsStore.getState().get(layoutId);
  if (!layout) return;
  keepFormerArrangement();
  const { groupSymbols, groupTimeframes, panelGroups } = layout.symbolSnapshot ?? {};
  const { setGroupSymbol, setGroupTimeframe, setPanelGroup } = SymbolGroupStore.getState();
  if (layout.includesSymbols) for (const [group, symbol] of coloured(groupSymbols)) setGroupSymbol(group, symbol);
  for (const [group, timeframe] of coloured(groupTimeframes)) setGroupTimeframe(group, timeframe);
  for (const [panelId, group] of Object.entries(panelGroups ?? {}))
    if (LINK_GROUP_ORDER.includes(group)) setPanelGroup(panelId, group);
  giveBackOwn(layout);
  if (layout.config) replaceWorkspace(layout.name, layout.config);
  else sendEvent("brantel:load-layout", { dockModel: layout.dockModel });
  storeLiveLayout();
  // The list of saved layouts already contains this layout. So mark the layout as unchanged, because
  // `keepFormerArrangement` would otherwise store it again later. Exception: if the layout came from the entry
  // `FORMER_ID`, the call of `keepFormerArrangement` above may have overwritten this entry.
  if (layoutId !== FORMER_ID) noteBuilt();
}

/**
 * Restores the symbols and timeframes that were saved for single panels, not for a whole link group. Panels that aren't
 * in this layout keep theirs.
 */
function giveBackOwn({ dockModel, symbolSnapshot }: SavedLayout): void {
  const { panelSymbols, panelTimeframes } = symbolSnapshot ?? {};
  const { setPanelSymbol, setPanelTimeframe, panelTimeframeLoesen } = SymbolGroupStore.getState();
  for (const { id } of panelsFromDockModel(dockModel) ?? []) {
    if (panelSymbols) setPanelSymbol(id, textOrNull(panelSymbols[id]) ?? "");
    if (!panelTimeframes) continue;
    panelTimeframeLoesen(id);
    setPanelTimeframe(id, panelTimeframes[id] ?? "");
  }
}

function coloured(values: Partial<Record<string, string>> | undefined): [ColourGroup, string][] {
  return Object.entries(values ?? {}).filter(
    (entry): entry is [ColourGroup, string] =>
      LINK_GROUPS.includes(entry[0] as ColourGroup) && typeof entry[1] === "string",
  );
}
