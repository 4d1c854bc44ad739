import { useCallback, useState } from "react";
import type { LinkGroup } from "../types";
import { SymbolGroupStore } from "./symbol-groups-store";

const useGroup = (panelId: string): LinkGroup => SymbolGroupStore((state) => state.panelGroups[panelId] ?? "none");

export interface LinkedSymbol {
  symbol: string;
  setSymbol: (symbol: string) => void;
  group: LinkGroup;
}

/** The symbol a panel shows: its group's, or its own when it is in none. */
export function useLinkedSymbol(panelId: string, fallback: string): LinkedSymbol {
  const group = useGroup(panelId);
  const symbol = SymbolGroupStore((state) =>
    group === "none" ? state.panelSymbols[panelId] : state.groupSymbols[group],
  );
  const setSymbol = useCallback((next: string) => showInPanel(panelId, next), [panelId]);
  return { symbol: symbol || fallback, setSymbol, group };
}

/** In all panels of its group, too. */
export function showInPanel(panelId: string, symbol: string): void {
  const { panelGroups, setPanelSymbol, setGroupSymbol } = SymbolGroupStore.getState();
  const group = panelGroups[panelId] ?? "none";
  if (group === "none") setPanelSymbol(panelId, symbol);
  else setGroupSymbol(group, symbol);
}

interface LinkedTimeframe {
  timeframe: string;
  /** Detaches the panel from its group; the group's own timeframe stays. */
  setTimeframe: (timeframe: string) => void;
  /** For the whole group, unless the panel has one of its own. */
  changeTimeframe: (timeframe: string) => void;
  group: LinkGroup;
  folgeGruppe: () => void;
  eigenstaendig: boolean;
}

export function useLinkedTimeframe(panelId: string, fallback: string): LinkedTimeframe {
  const group = useGroup(panelId);
  const [own, setOwn] = useState(fallback);
  const ofPanel = SymbolGroupStore((state) => state.panelTimeframes[panelId]);
  const ofGroup = SymbolGroupStore((state) => (group === "none" ? own : state.groupTimeframes[group]));
  const setTimeframe = useCallback(
    (timeframe: string) => {
      if (group === "none") setOwn(timeframe);
      SymbolGroupStore.getState().setPanelTimeframe(panelId, timeframe);
    },
    [group, panelId],
  );
  const changeTimeframe = (next: string) =>
    group === "none" || ofPanel ? setTimeframe(next) : SymbolGroupStore.getState().setGroupTimeframe(group, next);
  const folgeGruppe = useCallback(() => SymbolGroupStore.getState().panelTimeframeLoesen(panelId), [panelId]);
  return {
    timeframe: ofPanel || ofGroup || fallback,
    setTimeframe,
    changeTimeframe,
    group,
    folgeGruppe,
    eigenstaendig: Boolean(ofPanel),
  };
}
