import { useCallback, useState } from "react";
import { BrokerStore } from "../accounts/broker-store";
import { bindingKey } from "../accounts/connection-rules";
import { forgetAnswers, readTradeChoices } from "../trade-choices";
import type { ColourGroup, LinkGroup, SymbolBinding } from "../types";
import { SymbolGroupStore } from "./symbol-groups-store";

const useGroup = (panelId: string): LinkGroup => SymbolGroupStore((state) => state.panelGroups[panelId] ?? "none");

/** Returns the id under which the panel's choices are stored: its link group's, or its own if it is in no group. */
export const placeOf = (panelId: string): string => placeIn(SymbolGroupStore.getState().panelGroups[panelId], panelId);

export const usePlace = (panelId: string): string => placeIn(useGroup(panelId), panelId);

const placeIn = (group: LinkGroup | undefined, panelId: string) => (group && group !== "none" ? group : panelId);

/**
 * The account that the user chose together with a symbol. As an argument, null deletes the account that was chosen for
 * this symbol before, and undefined keeps it.
 */
export type ChosenAccount = SymbolBinding | null;

export interface LinkedSymbol {
  symbol: string;
  setSymbol: (symbol: string, account?: ChosenAccount) => void;
  group: LinkGroup;
}

/** Returns the symbol that a panel shows: that of its link group, or its own if it is in no group. */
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

/** Shows a symbol in the panel and in all other panels of its link group. */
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
  // Choose the account first. Otherwise, the panels would get the new symbol and ask the user for an account.
  chooseAccount(group, symbol, account);
  SymbolGroupStore.getState().setGroupSymbol(group, symbol);
}

export function chooseAccount(place: string, symbol: string, account: ChosenAccount | undefined): void {
  const { setBinding, clearBinding } = BrokerStore.getState();
  if (account) {
    const { connectionId, broker, platform } = account;
    setBinding(bindingKey(place, symbol), { connectionId, broker, platform });
    // Delete the user's earlier answers to "which account?" for this symbol. Otherwise, they would count again
    // after the new account has been removed.
    forgetAnswers((panelId, name) => name === symbol && placeOf(panelId) === place);
  } else if (account === null) for (const key of [bindingKey(place, symbol), symbol]) clearBinding(key);
}

/** Returns true if an order ticket has asked the user for the symbol's account, and the answer was another account. */
export const isAnsweredOtherwise = (place: string, symbol: string, connectionId: string): boolean =>
  Object.entries(readTradeChoices()).some(
    ([panelId, { [symbol]: answer = connectionId }]) => placeOf(panelId) === place && answer !== connectionId,
  );

interface LinkedTimeframe {
  timeframe: string;
  /** Gives the panel its own timeframe, so that it no longer follows its group. The group's timeframe stays. */
  setTimeframe: (timeframe: string) => void;
  /** Changes the timeframe of the whole group. If the panel has its own timeframe, changes only that one. */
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
