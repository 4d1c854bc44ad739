import { useSyncExternalStore } from "react";
import { useShallow } from "zustand/react/shallow";
import { BrokerStore } from "../accounts/broker-store";
import { endOfAll } from "../end-of-all";
import type { Connection, LinkGroup, TradeTarget } from "../types";
import { placeOf } from "../workspace/panel-links";
import { SymbolGroupStore } from "../workspace/symbol-groups-store";
import { bindingOf, resolveSymbolRoute } from "./symbol-route";
import { isTradeableOn } from "./tradability";
import { TradeSourceStore } from "./trade-source-store";

/** Returns true for the main trade panel. Only this panel changes the page's active broker. */
export const isMainTradePanel = (panelId: string): boolean => panelId === "trade";

export interface PanelTradeTarget {
  target: TradeTarget | null;
  /** The panel whose account `target` is. */
  panelId?: string;
  /** True if the panel is marked "trade here" but can't trade now. Orders must not go to another account instead. */
  blocked: boolean;
  /**
   * The account that was chosen for the panel, if that account is disconnected, disabled or not listed. After the start,
   * an account isn't listed until the bridge program or the server has reported it.
   */
  awayId?: string;
}

const NONE: PanelTradeTarget = { target: null, blocked: false };
const BLOCKED: PanelTradeTarget = { target: null, blocked: true };

/** Returns the account of the panel that is marked "trade here". If several are marked, the last used one decides. */
export function resolveTradeTarget(): PanelTradeTarget {
  const { activeTradePanelId } = TradeSourceStore.getState();
  const panels = tradeHerePanels();
  if (activeTradePanelId !== null && panels.includes(activeTradePanelId))
    return resolvePanelTradeTarget(activeTradePanelId);
  return resolveAll(panels);
}

/**
 * Returns the account of the chart that is marked "trade here" in a link group. If several charts are marked, the first
 * one decides. But if any of them can't trade now, the result is `blocked`. Marks of trade panels are ignored.
 */
function resolveGroupTradeTarget(group: LinkGroup): PanelTradeTarget {
  if (group === "none") return NONE;
  const { panelGroups } = SymbolGroupStore.getState();
  return resolveAll(tradeHerePanels().filter((id) => panelGroups[id] === group && !id.startsWith("trade")));
}

/**
 * Returns true if an order ticket uses this account only because a chart is marked "trade here". The user then can't
 * choose another account for the ticket's symbol. Returns false if the marked chart is in the ticket's link group and
 * chooses its account automatically, because such a chart follows the user's choice.
 */
export function isAccountOfMark(ticketId: string, connectionId: string): boolean {
  const group = SymbolGroupStore.getState().panelGroups[ticketId] ?? "none";
  const { target, panelId = "" } = isMainTradePanel(ticketId) ? resolveTradeTarget() : resolveGroupTradeTarget(group);
  const isFixed = panelId in TradeSourceStore.getState().viewSourceOverride || placeOf(panelId) !== placeOf(ticketId);
  return target?.connectionId === connectionId && isFixed;
}

export function resolvePanelTradeTarget(panelId: string): PanelTradeTarget {
  const { tradeHere, viewSourceOverride } = TradeSourceStore.getState();
  if (!tradeHere[panelId]) return NONE;
  const symbol = symbolOf(panelId);
  if (!symbol) return BLOCKED;
  const { connections } = BrokerStore.getState();
  const override = viewSourceOverride[panelId];
  const connectionId = override ? tradeableId(override, symbol) : routedId(panelId, symbol);
  const target = connectionTradeTarget(true, connectionId, connections);
  if (target) return { target, panelId, blocked: false };
  const isAway = !isConnectedEnabled(connections.find(({ id }) => id === override));
  return override && isAway ? { ...BLOCKED, awayId: override } : BLOCKED;
}

export function isConnectedEnabled(connection: Connection | null | undefined): connection is Connection {
  return connection?.state === "connected" && connection.enabled !== false;
}

export function tradeTargetOf(connection: Connection | null | undefined): TradeTarget | null {
  if (!isConnectedEnabled(connection)) return null;
  const { id, broker, platform, local } = connection;
  return { connectionId: id, broker, platform, local: local === true };
}

export function connectionTradeTarget(
  enabled: boolean,
  connectionId: string | null | undefined,
  connections: readonly Connection[],
): TradeTarget | null {
  return enabled && connectionId ? tradeTargetOf(connections.find(({ id }) => id === connectionId)) : null;
}

/**
 * Returns the "trade here" marks of the panels in a link group, or of all panels if `group` is null. Each mark is a
 * string with the ids of the panel and its account, so that new marks can be recognised.
 */
export const useTradeMarks = (group: LinkGroup | null): readonly string[] => {
  const groups = SymbolGroupStore((state) => state.panelGroups);
  return TradeSourceStore(
    useShallow(({ tradeHere, viewSourceOverride }) =>
      Object.keys(tradeHere)
        .filter((id) => tradeHere[id] && (group === null || (group !== "none" && groups[id] === group)))
        .map((id) => JSON.stringify([id, viewSourceOverride[id]])),
    ),
  );
};

/** Renders again only when the result changes, not on every change of the stores that `resolve` reads. */
function useResolved<T>(resolve: () => T): T {
  const answer = useShallow(resolve as (_: null) => T);
  return useSyncExternalStore(subscribeInputs, () => answer(null));
}

export const useTradeTarget = (): TradeTarget | null => useResolved(() => resolveTradeTarget().target);

export const useGroupTradeTarget = (group: LinkGroup): TradeTarget | null =>
  useResolved(() => resolveGroupTradeTarget(group).target);

/**
 * Returns the id of the account that is marked "trade here" in this link group, if that account can't trade now because
 * it is disconnected, disabled or not listed. If `group` is null, looks for the mark in all panels.
 */
export const useAwayTradeTarget = (group: LinkGroup | null): string | undefined =>
  useResolved(() => (group === null ? resolveTradeTarget() : resolveGroupTradeTarget(group)).awayId);

function tradeHerePanels(): string[] {
  const { tradeHere } = TradeSourceStore.getState();
  return Object.keys(tradeHere)
    .filter((id) => tradeHere[id] && !lacksSymbol(id))
    .sort();
}

/**
 * Returns true if the account chosen for the panel doesn't trade the panel's symbol. A visible chart then switches off
 * its `tradeHere` setting. A hidden chart can't do that, so `tradeHerePanels` ignores its setting.
 */
function lacksSymbol(panelId: string): boolean {
  const { connections, symbolsByConnection } = BrokerStore.getState();
  const chosenId = TradeSourceStore.getState().viewSourceOverride[panelId];
  const chosen = connections.find(({ id }) => id === chosenId);
  const symbol = symbolOf(panelId);
  return chosen !== undefined && symbol !== "" && isTradeableOn(chosen, symbol, symbolsByConnection) === "nein";
}

function symbolOf(panelId: string): string {
  const { panelGroups, groupSymbols } = SymbolGroupStore.getState();
  const group = panelGroups[panelId] ?? "none";
  return group === "none" ? "" : groupSymbols[group];
}

function resolveAll(panels: readonly string[]): PanelTradeTarget {
  const results = panels.map(resolvePanelTradeTarget);
  return results.find((result) => result.blocked) ?? results[0] ?? NONE;
}

/** Returns the connection's id if the connection certainly trades the symbol, otherwise null. */
function tradeableId(connectionId: string, symbol: string): string | null {
  const { connections, symbolsByConnection } = BrokerStore.getState();
  const connection = connections.find(({ id }) => id === connectionId);
  return connection && isTradeableOn(connection, symbol, symbolsByConnection) === "ja" ? connectionId : null;
}

function routedId(panelId: string, symbol: string): string | null {
  const known = BrokerStore.getState();
  const { activeBroker, symbolNameSet, connections } = known;
  const binding = bindingOf(symbol, { ...known, place: placeOf(panelId) });
  // If the account chosen for the symbol can't trade now, don't use another account instead.
  if (binding && !tradeableId(binding.connectionId, symbol)) return null;
  const listed = symbolNameSet.has(symbol.toUpperCase());
  return resolveSymbolRoute(binding, activeBroker, listed, connections).connectionId;
}

const subscribeInputs = (listener: () => void): (() => void) =>
  endOfAll([BrokerStore, TradeSourceStore, SymbolGroupStore].map((store) => store.subscribe(listener)));
