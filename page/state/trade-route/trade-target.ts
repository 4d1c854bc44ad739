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

/** Blocked: the panel is marked "trade here" and can't be traded from now. No order goes out, to no account. */
export interface PanelTradeTarget {
  target: TradeTarget | null;
  blocked: boolean;
  /** The account that was chosen for the panel, while it is away. */
  awayId?: string;
}

const NONE: PanelTradeTarget = { target: null, blocked: false };
const BLOCKED: PanelTradeTarget = { target: null, blocked: true };

/** Where an order goes that names no panel: the "trade here" panel used last decides. */
export function resolveTradeTarget(): PanelTradeTarget {
  const { activeTradePanelId } = TradeSourceStore.getState();
  const panels = tradeHerePanels();
  if (activeTradePanelId !== null && panels.includes(activeTradePanelId))
    return resolvePanelTradeTarget(activeTradePanelId);
  return resolveAll(panels);
}

/** The same over the panels of one link group, without the trade panels themselves. */
function resolveGroupTradeTarget(group: LinkGroup): PanelTradeTarget {
  if (group === "none") return NONE;
  const { panelGroups } = SymbolGroupStore.getState();
  return resolveAll(tradeHerePanels().filter((id) => panelGroups[id] === group && !id.startsWith("trade")));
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
  if (target) return { target, blocked: false };
  const isAway = connections.some((connection) => connection.id === override && !isConnectedEnabled(connection));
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

/** Which charts are marked "trade here", and for which accounts: of the page, or of a link group. */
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

/** Renders with another answer, and not with every change of the stores that it is made of. */
function useResolved<T>(resolve: () => T): T {
  const answer = useShallow(resolve as (_: null) => T);
  return useSyncExternalStore(subscribeInputs, () => answer(null));
}

export const useTradeTarget = (): TradeTarget | null => useResolved(() => resolveTradeTarget().target);

export const useGroupTradeTarget = (group: LinkGroup): TradeTarget | null =>
  useResolved(() => resolveGroupTradeTarget(group).target);

/** Of the page, or of a link group. */
export const useAwayTradeTarget = (group: LinkGroup | null): string | undefined =>
  useResolved(() => (group === null ? resolveTradeTarget() : resolveGroupTradeTarget(group)).awayId);

function tradeHerePanels(): string[] {
  const { tradeHere } = TradeSourceStore.getState();
  return Object.keys(tradeHere)
    .filter((id) => tradeHere[id] && !lacksSymbol(id))
    .sort();
}

/** Its chart drops such a choice, but only once it is on the screen. */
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

/** The connection when it lists the symbol for certain. */
function tradeableId(connectionId: string, symbol: string): string | null {
  const { connections, symbolsByConnection } = BrokerStore.getState();
  const connection = connections.find(({ id }) => id === connectionId);
  return connection && isTradeableOn(connection, symbol, symbolsByConnection) === "ja" ? connectionId : null;
}

function routedId(panelId: string, symbol: string): string | null {
  const known = BrokerStore.getState();
  const { activeBroker, symbolNameSet, connections } = known;
  const binding = bindingOf(symbol, { ...known, place: placeOf(panelId) });
  // A bound symbol is never traded elsewhere because its own account is away.
  if (binding && !tradeableId(binding.connectionId, symbol)) return null;
  const listed = symbolNameSet.has(symbol.toUpperCase());
  return resolveSymbolRoute(binding, activeBroker, listed, connections).connectionId;
}

const subscribeInputs = (listener: () => void): (() => void) =>
  endOfAll([BrokerStore, TradeSourceStore, SymbolGroupStore].map((store) => store.subscribe(listener)));
