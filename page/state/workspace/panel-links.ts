import { useCallback, useState } from "react";
import { BrokerStore } from "../accounts/broker-store";
import { bindingKey } from "../accounts/connection-rules";
import { forgetAnswers } from "../trade-choices";
import type { ColourGroup, LinkGroup, SymbolBinding } from "../types";
import { SymbolGroupStore } from "./symbol-groups-store";

const useGroup = (panelId: string): LinkGroup => SymbolGroupStore((state) => state.panelGroups[panelId] ?? "none");

/** How far goes what is chosen in a panel: to its link group, and without one nowhere else. */
export const placeOf = (panelId: string): string => placeIn(SymbolGroupStore.getState().panelGroups[panelId], panelId);

export const usePlace = (panelId: string): string => placeIn(useGroup(panelId), panelId);

const placeIn = (group: LinkGroup | undefined, panelId: string) => (group && group !== "none" ? group : panelId);

/** Where a symbol was chosen; null for no account in particular. Absent, the one that was chosen for it before stays. */
export type ChosenAccount = SymbolBinding | null;

export interface LinkedSymbol {
  symbol: string;
  setSymbol: (symbol: string, account?: ChosenAccount) => void;
  group: LinkGroup;
}

/** The symbol a panel shows: its group's, or its own when it is in none. */
export function useLinkedSymbol(panelId: string, fallback: string): LinkedSymbol {
  const group = useGroup(panelId);
  const symbol = SymbolGroupStore((state) =>
    group === "none" ? state.panelSymbols[panelId] : state.groupSymbols[group],
  );
  const setSymbol = useCallback(
    (next: string, account?: ChosenAccount) => showInPanel(panelId, next, account),
    [panelId],
  );
  return { symbol: symbol || fallback, setSymbol, group };
}

/** In all panels of its group, too. */
export function showInPanel(panelId: string, symbol: string, account?: ChosenAccount): void {
  const { panelGroups, setPanelSymbol } = SymbolGroupStore.getState();
  const group = panelGroups[panelId] ?? "none";
  if (group !== "none") showInLinkGroup(group, symbol, account);
  else {
    chooseAccount(panelId, symbol, account);
    setPanelSymbol(panelId, symbol);
  }
}

export function showInLinkGroup(group: ColourGroup, symbol: string, account?: ChosenAccount): void {
  // Before the panels hear of the symbol: they would ask which account is meant.
  chooseAccount(group, symbol, account);
  SymbolGroupStore.getState().setGroupSymbol(group, symbol);
}

export function chooseAccount(place: string, symbol: string, account: ChosenAccount | undefined): void {
  const { setBinding, clearBinding } = BrokerStore.getState();
  if (account) {
    const { connectionId, broker, platform } = account;
    setBinding(bindingKey(place, symbol), { connectionId, broker, platform });
    // What was answered before would take the orders while this account is away.
    forgetAnswers((panelId, name) => name === symbol && placeOf(panelId) === place);
  } else if (account === null) for (const key of [bindingKey(place, symbol), symbol]) clearBinding(key);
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
