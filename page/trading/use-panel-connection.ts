import { useEffect, useMemo, useRef, useSyncExternalStore } from "react";
import { nameOfAccount } from "../state/accounts/account-name";
import { BrokerStore, useConnections } from "../state/accounts/broker-store";
import { bindingForConnection } from "../state/accounts/connection-rules";
import { accountKey } from "../state/accounts/identity";
import { anySymbolLoadPending, subscribeSymbolLoads } from "../state/accounts/symbols/symbol-list-status";
import { onWrite, readText } from "../state/storage/local-storage";
import { loadTradeChoices, saveTradeChoice, TRADE_WAHL_KEY } from "../state/trade-choices";
import { bindingOf, lastChoiceFor } from "../state/trade-route/symbol-route";
import { isTradeableOn } from "../state/trade-route/tradability";
import {
  isAccountOfMark,
  isMainTradePanel,
  useAwayTradeTarget,
  useGroupTradeTarget,
  useTradeMarks,
  useTradeTarget,
} from "../state/trade-route/trade-target";
import {
  accountOfPanel,
  shouldFollowTradeChoice,
  shouldRevertChartChoice,
  type TradeConnectionChoice,
} from "../state/trade-route/which-account";
import type { Connection, LinkGroup, SymbolBinding } from "../state/types";
import { showInPanel, usePlace } from "../state/workspace/panel-links";
import { t } from "../texts";
import { toast } from "../ui";
import { createPanelForms } from "./panel-forms";

interface PanelConnection {
  choice: TradeConnectionChoice;
  /** The connection that gets the panel's orders. Null if the panel has none. */
  connection: Connection | null;
  /** True if the user chose this account when the panel asked which one to use. The panel then offers to ask again. */
  isPicked: boolean;
  /**
   * True if this account was once the only one for the symbol, and the panel keeps it although there are others now.
   */
  isHeld: boolean;
  /** Saves which account the user chose for the panel's orders. With null, the panel asks the user again. */
  answer: (connectionId: string | null) => void;
}

/** For each panel, the symbol and account that were used without asking, because only one account was possible. */
const soleAccounts = createPanelForms<{ symbol: string | null; id: string | null }>({ symbol: null, id: null });

interface Answer {
  connectionId: string;
  /** The account's `accountKey`. If another account uses the connection later, the answer doesn't count for it. */
  account: string;
  /**
   * The account that was already chosen for the symbol when the user answered. If the user later chooses another
   * account for the symbol, that choice overrides the answer.
   */
  choice: SymbolBinding | undefined;
  marks: readonly string[];
}

/** The user's answers to the panel's question "which account?", by symbol. */
const answers = createPanelForms<{ bySymbol: ReadonlyMap<string, Answer> }>({ bySymbol: new Map() });

/** Returns the connection that gets the panel's orders. The main panel also makes it the page's active broker. */
export function usePanelConnection(panelId: string, symbol: string, group: LinkGroup): PanelConnection {
  const isMain = isMainTradePanel(panelId);
  const connections = useConnections();
  const symbolsByConnection = BrokerStore((state) => state.symbolsByConnection);
  const place = usePlace(panelId);
  const boundId = BrokerStore(
    ({ bindings, connections: all }) => bindingOf(symbol, { bindings, connections: all, place })?.connectionId,
  );
  const isLoading = useSyncExternalStore(subscribeSymbolLoads, anySymbolLoadPending);
  const pageTarget = useTradeTarget();
  const groupTarget = useGroupTradeTarget(group);
  const targetId = (isMain ? pageTarget : groupTarget)?.connectionId;
  const awayId = useAwayTradeTarget(isMain ? null : group);
  const stored = useSyncExternalStore(onWrite, () => readText(TRADE_WAHL_KEY));
  const remembered = useMemo(() => loadTradeChoices(panelId), [panelId, stored]);
  const lastChoice = BrokerStore(({ bindings }) => lastChoiceFor(symbol, { bindings, place }));
  const marks = useTradeMarks(isMain ? null : group);
  const { bySymbol } = answers.useForm(panelId);
  const answer = bySymbol.get(symbol);
  const isSameChoice = answer?.choice === lastChoice || answer?.connectionId === lastChoice?.connectionId;
  const isLastWord = isSameChoice && marks.every((mark) => answer?.marks.includes(mark));
  const isSameAccount = answer?.account === accountKey(answer?.connectionId ?? "");
  const sole = soleAccounts.useForm(panelId);
  const heldId = BrokerStore((state) => state.heldBrokerId);
  const { choice, connectionId, isPicked, isHeld } = accountOfPanel({
    symbol,
    connections,
    symbolsByConnection,
    isLoading,
    targetId,
    awayId,
    isMarked: marks.length > 0,
    boundId,
    remembered,
    answeredId: isLastWord && isSameAccount ? answer?.connectionId : undefined,
    heldId: sole.symbol === symbol && sole.id === heldId ? heldId : null,
  });
  const isNamed = isPicked || connectionId === targetId || connectionId === boundId;
  const soleId = choice.art === "eindeutig" && !isNamed ? connectionId : null;
  useEffect(() => {
    if (soleId !== null) soleAccounts.change(panelId, { symbol, id: soleId });
  }, [panelId, symbol, soleId]);

  // When the panel gets another symbol or account, the message of `tellAccountKept` no longer applies, so remove it.
  useEffect(() => () => toast.dismiss(keptOf(panelId)), [panelId, symbol, connectionId]);
  useActiveBrokerFollowing(panelId, symbol, connectionId, isLoading);
  const before = !answer && Object.hasOwn(remembered, symbol) ? remembered[symbol] : undefined;
  const standIn = connections.find(({ id }) => id === before);
  useStandInLeaving(panelId, symbol, connectionId === boundId ? boundId : undefined, standIn?.id);

  return {
    choice,
    connection: connections.find(({ id }) => id === connectionId) ?? null,
    isPicked,
    isHeld,
    answer: (id) => {
      soleAccounts.change(panelId, { symbol: null, id: null });
      saveTradeChoice(panelId, symbol, id);
      const others = new Map([...bySymbol].filter(([each]) => each !== symbol));
      const next = id !== null && { connectionId: id, account: accountKey(id), choice: lastChoice, marks };
      answers.change(panelId, { bySymbol: next ? others.set(symbol, next) : others });
    },
  };
}

function useActiveBrokerFollowing(
  panelId: string,
  symbol: string,
  connectionId: string | null,
  isLoading: boolean,
): void {
  const activeBroker = BrokerStore((state) => state.activeBroker);
  const grund = BrokerStore((state) => state.activeBrokerGrund);
  const activeId = useRef<string | null>(null);
  useEffect(() => {
    if (!isMainTradePanel(panelId)) return;
    const { connections, setActiveBrokerAuto } = BrokerStore.getState();
    const connection = connections.find(({ id }) => id === connectionId);
    const lastId = activeId.current;
    activeId.current = activeBroker?.id ?? null;
    if (connection && shouldFollowTradeChoice(connection.id, activeBroker?.id ?? null, grund)) {
      // If the user has just chosen another account but the panel uses the one that was chosen for the symbol, say so.
      // Otherwise, the choice would seem to have no effect. Say nothing at the start, when there was no active broker.
      const isChosen = grund === "wahl" && lastId !== null && lastId !== activeBroker?.id;
      const isUndone = isChosen && activeBroker?.id !== connection.id;
      if (isUndone && activeBroker) tellAccountKept(panelId, symbol, connection, activeBroker);
      setActiveBrokerAuto(connection, "chart");
    } else if (activeBroker && shouldRevertChartChoice(connectionId, isLoading, grund))
      setActiveBrokerAuto(activeBroker, "notnagel");
  }, [panelId, symbol, connectionId, isLoading, activeBroker, grund]);
}

/**
 * While the account chosen for a symbol is disconnected, the user can answer the panel's question "which account?" with
 * another account, the stand-in. This answer is stored. But after a reload of the page, the panel prefers the chosen
 * account. As soon as the panel uses that account again, this hook deletes the answer and tells the user.
 */
function useStandInLeaving(panelId: string, symbol: string, chosenId?: string, standInId?: string): void {
  useEffect(() => {
    if (!chosenId || !standInId || standInId === chosenId) return;
    saveTradeChoice(panelId, symbol, null);
    const { connections } = BrokerStore.getState();
    const [chosen, standIn] = [chosenId, standInId].map((wanted) => connections.find(({ id }) => id === wanted));
    if (chosen && standIn) tellAccountKept(panelId, symbol, chosen, standIn);
  }, [panelId, symbol, chosenId, standInId]);
}

function tellAccountKept(panelId: string, symbol: string, kept: Connection, wanted: Connection): void {
  const text = t("trade.accountKept", { symbol, account: nameOfAccount(kept.id, kept.id) });
  const { symbolsByConnection } = BrokerStore.getState();
  // At the start of the program, the account's symbols may still be loading. Offer the account then, too.
  const isTradeable = wanted.state === "connected" && isTradeableOn(wanted, symbol, symbolsByConnection) !== "nein";
  const isPossible = isTradeable && !isAccountOfMark(panelId, kept.id);
  const action = {
    label: t("trade.tradeThere", { symbol, account: nameOfAccount(wanted.id, wanted.id) }),
    onClick: () => showInPanel(panelId, symbol, bindingForConnection(wanted)),
  };
  toast.show({ id: keptOf(panelId), text, ...(isPossible && { action }) });
}

const keptOf = (panelId: string) => `account-kept:${panelId}`;
