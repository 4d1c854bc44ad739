import { useEffect, useState, useSyncExternalStore } from "react";
import { shouldFollowTradeChoice, shouldRevertChartChoice } from "../state/accounts/broker-choice";
import { BrokerStore, useConnections } from "../state/accounts/broker-store";
import { anySymbolLoadPending, subscribeSymbolLoads } from "../state/accounts/symbol-loads";
import {
  loadTradeChoices,
  rememberedTradeChoice,
  saveTradeChoice,
  type TradeChoices,
} from "../state/trade-route/trade-choices";
import { chooseTradeConnection, type TradeConnectionChoice } from "../state/trade-route/trade-connection";
import { useGroupTradeTarget, useTradeTarget } from "../state/trade-route/trade-target";
import type { Connection, LinkGroup } from "../state/types";

interface PanelConnection {
  choice: TradeConnectionChoice;
  /** The connection that trades the panel's symbol. */
  connection: Connection | null;
  /** It was chosen by the user, who can choose again. */
  isPicked: boolean;
  /** Null brings the question back. */
  answer: (connectionId: string | null) => void;
}

/** Every trade panel but this one is bound to its link group and leaves the active broker alone. */
export const isMainTradePanel = (panelId: string) => panelId === "trade";

/** Which connection the panel's orders go to. The main panel also makes it the active broker of the page. */
export function usePanelConnection(panelId: string, symbol: string, group: LinkGroup): PanelConnection {
  const isMain = isMainTradePanel(panelId);
  const connections = useConnections();
  const symbolsByConnection = BrokerStore((state) => state.symbolsByConnection);
  const boundId = BrokerStore(({ bindings }) =>
    Object.hasOwn(bindings, symbol) ? bindings[symbol]?.connectionId : undefined,
  );
  const isLoading = useSyncExternalStore(subscribeSymbolLoads, anySymbolLoadPending);
  const pageTarget = useTradeTarget();
  const groupTarget = useGroupTradeTarget(group);
  const targetId = (isMain ? pageTarget : groupTarget)?.connectionId;
  const [remembered, setRemembered] = useState(() => loadTradeChoices(panelId));
  const found = chooseTradeConnection(symbol, connections, symbolsByConnection, boundId, isLoading, targetId);
  const choice =
    found.art === "eindeutig" ? unlessAnotherWasMeant(found, remembered, symbol, [boundId, targetId]) : found;

  const [lastPick, setLastPick] = useState<{ symbol: string; connectionId: string; candidates: string } | null>(null);
  if (lastPick && lastPick.symbol !== symbol) setLastPick(null);
  const open = choice.art === "frage" ? choice.auswahl : [];
  const ids = open.map(({ connectionId }) => connectionId);
  const candidates = [...ids].sort().join("\0");
  const pickHolds = lastPick?.symbol === symbol && lastPick.candidates === candidates;
  const justPicked = pickHolds && ids.includes(lastPick.connectionId) ? lastPick.connectionId : null;
  const pickedId = justPicked ?? rememberedTradeChoice(remembered, symbol, open);
  const connectionId = pickedId ?? (choice.art === "eindeutig" ? choice.treffer.connectionId : null);

  useActiveBrokerFollowing(isMain, connectionId, isLoading);

  return {
    choice,
    connection: connections.find(({ id }) => id === connectionId) ?? null,
    isPicked: pickedId !== null,
    answer: (id) => {
      saveTradeChoice(panelId, symbol, id);
      setRemembered(loadTradeChoices(panelId));
      setLastPick(id === null ? null : { symbol, connectionId: id, candidates });
    },
  };
}

/**
 * The one account that is left when the chosen one is gone, or not there yet while the bridge starts, must not get its
 * orders unasked.
 */
function unlessAnotherWasMeant(
  found: Extract<TradeConnectionChoice, { art: "eindeutig" }>,
  remembered: TradeChoices,
  symbol: string,
  named: (string | undefined)[],
): TradeConnectionChoice {
  const { treffer } = found;
  const meant = Object.hasOwn(remembered, symbol) ? remembered[symbol] : undefined;
  if (!meant || [meant, ...named].includes(treffer.connectionId)) return found;
  return { art: "frage", auswahl: [treffer], ungeprueft: [] };
}

function useActiveBrokerFollowing(isMain: boolean, connectionId: string | null, isLoading: boolean): void {
  const activeBroker = BrokerStore((state) => state.activeBroker);
  const grund = BrokerStore((state) => state.activeBrokerGrund);
  useEffect(() => {
    if (!isMain) return;
    const { connections, setActiveBrokerAuto } = BrokerStore.getState();
    const connection = connections.find(({ id }) => id === connectionId);
    if (connection && shouldFollowTradeChoice(connection.id, activeBroker?.id ?? null, grund))
      setActiveBrokerAuto(connection, "chart");
    else if (activeBroker && shouldRevertChartChoice(connectionId, isLoading, grund))
      setActiveBrokerAuto(activeBroker, "notnagel");
  }, [isMain, connectionId, isLoading, activeBroker, grund]);
}
