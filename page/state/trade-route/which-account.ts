/*
 * Decides which account gets the orders of a trade panel. An account is a `Connection`: a MetaTrader account or an
 * exchange. Only accounts that trade the panel's symbol are used (`tradability.ts`).
 *
 * The user can name an account in four ways. If the user named several accounts, the first in this list is used:
 *
 * 1. The user answered the panel's question "which account?" (`answer` in `trading/use-panel-connection.ts`).
 * 2. The user marked a chart "trade here" (`trade-target.ts`).
 * 3. The user chose an account for the symbol, in the panel or its link group (`workspace/panel-links.ts`). The
 *    status bar also offers this choice for the main trade panel.
 * 4. The user answered the panel's question before the page was last loaded (`state/trade-choices.ts`).
 *
 * An answer no longer counts when the user later chooses an account or marks a chart. While the named account is
 * disconnected, no other account replaces it: the panel asks the user.
 *
 * If the user named no account, the panel uses the only account that trades the symbol. If there are several, the panel
 * asks the user. But if the user began to trade while there was only one, the panel keeps that account (`heldId`).
 *
 * While symbol lists are loading, the panel has no account, unless the user named one that certainly trades the symbol.
 *
 * The main trade panel's account becomes the active broker, which the rest of the page shows. Menu commands and
 * shortcuts send their orders through the main trade panel.
 */
import type { BrokerReason } from "../accounts/broker-store";
import { rememberedTradeChoice, type TradeChoices } from "../trade-choices";
import type { Connection } from "../types";
import { isTradeableOn, type SymbolsByConnection, type Tradability } from "./tradability";

export interface PanelQuestion {
  symbol: string;
  connections: readonly Connection[];
  symbolsByConnection: SymbolsByConnection;
  isLoading: boolean;
  /** The user's answer to this panel's question "which account?". The answer overrides all earlier choices. */
  answeredId: string | undefined;
  /** The account of the chart that is marked "trade here", if that account can trade now. */
  targetId: string | undefined;
  /** The account of the chart that is marked "trade here", if that account is disconnected or not listed. */
  awayId: string | undefined;
  /** True if any chart is marked "trade here", even if its account isn't known yet. */
  isMarked: boolean;
  /** The account that the user chose for the symbol, in the panel or its link group. */
  boundId: string | undefined;
  /** The user's stored answers to this panel's question "which account?", by symbol. */
  remembered: TradeChoices;
  /**
   * The account with which the user began to trade while no other account offered the symbol. The panel keeps this
   * account even if other accounts offer the symbol later. Null if there is none.
   */
  heldId: string | null;
}

export interface PanelAccount {
  choice: TradeConnectionChoice;
  connectionId: string | null;
  /** True if this account is the user's answer to the panel's question "which account?". */
  isPicked: boolean;
  /** True if the panel keeps this account although other accounts now trade the symbol, too. */
  isHeld: boolean;
}

export function accountOfPanel(question: PanelQuestion): PanelAccount {
  const { symbol, connections, symbolsByConnection, answeredId, heldId } = question;
  const isLoading = question.isLoading && !isNamedListed(question);
  // While the "trade here" account is disconnected, don't use another account, unless the user chose it when this panel
  // asked "which account?".
  const isAway = answeredId === undefined && isTargetAway(question);
  const targetId = answeredId ?? (isAway ? question.awayId : question.targetId);
  const boundId = isAway || answeredId !== undefined ? undefined : question.boundId;
  // Ignore the stored answers to "which account?" if the user has chosen an account for the symbol, or if the "trade
  // here" account is disconnected. A stored answer must never replace one of these accounts.
  const remembered = isAway || boundId ? {} : question.remembered;
  const found = chooseTradeConnection(symbol, connections, symbolsByConnection, boundId, isLoading, targetId);
  const choice =
    found.art === "eindeutig" ? unlessAnotherWasMeant(found, remembered, symbol, [boundId, targetId]) : found;
  const open = choice.art === "frage" ? choice.auswahl : [];
  const ids = open.map(({ connectionId }) => connectionId);
  // True if the panel asked the user "which account?" and now uses the account from the answer. The panel then offers
  // to ask again. Exception: if the user has also chosen this account for the symbol (`boundId`), asking again would
  // change nothing.
  const isAnswered =
    choice.art === "eindeutig" && choice.treffer.connectionId === answeredId && answeredId !== question.boundId;
  const pickedId = isAnswered ? choice.treffer.connectionId : rememberedTradeChoice(remembered, symbol, open);
  // Don't use `heldId` if the user named an account, even if that account is disconnected.
  const isNamed = Boolean(targetId || boundId) || Object.hasOwn(remembered, symbol);
  const isHeld = pickedId === null && !isNamed && heldId !== null && ids.includes(heldId);
  return {
    choice,
    connectionId: pickedId ?? (isHeld ? heldId : choice.art === "eindeutig" ? choice.treffer.connectionId : null),
    isPicked: pickedId !== null,
    isHeld,
  };
}

/**
 * Returns true if the user named an account that certainly trades the symbol. The panel then doesn't wait for the
 * symbol lists of other accounts.
 */
function isNamedListed({ symbol, connections, symbolsByConnection, ...question }: PanelQuestion): boolean {
  const { answeredId, targetId, isMarked, boundId, remembered } = question;
  const unmarkedId = isMarked ? undefined : (boundId ?? (Object.hasOwn(remembered, symbol) && remembered[symbol]));
  const namedId = answeredId ?? targetId ?? unmarkedId;
  const named = connections.find(({ id, enabled }) => id === namedId && enabled !== false);
  return named !== undefined && isTradeableOn(named, symbol, symbolsByConnection) === "ja";
}

function isTargetAway({ awayId, connections, symbol, symbolsByConnection }: PanelQuestion): boolean {
  if (awayId === undefined) return false;
  const away = connections.find(({ id }) => id === awayId);
  return !away || isTradeableOn({ ...away, state: "connected" }, symbol, symbolsByConnection) !== "nein";
}

export interface TradeConnectionEntry {
  connectionId: string;
  label: string;
  platform: string;
  handelbar: Tradability;
}

export type TradeConnectionChoice =
  | { art: "eindeutig"; treffer: TradeConnectionEntry }
  | { art: "frage"; auswahl: TradeConnectionEntry[]; ungeprueft: TradeConnectionEntry[] }
  | { art: "unbekannt" | "keine"; geprueft: TradeConnectionEntry[] };

/**
 * Chooses the connection that gets the trade panel's orders for a symbol. If the user could mean more than one, the
 * result is a question, because an order must never go to an account that the user doesn't expect.
 */
export function chooseTradeConnection(
  symbol: string,
  connections: readonly Connection[],
  symbolsByConnection: SymbolsByConnection,
  boundId: string | null | undefined,
  pending = false,
  targetId?: string | null,
): TradeConnectionChoice {
  const geprueft = connections
    .filter((connection) => connection.enabled !== false)
    .map((connection) => entryOf(connection, isTradeableOn(withWayOut(connection), symbol, symbolsByConnection)));
  if (pending) return { art: "unbekannt", geprueft };
  const auswahl = geprueft.filter((entry) => entry.handelbar === "ja");
  const ungeprueft = geprueft.filter((entry) => entry.handelbar === "unbekannt");
  const named = [targetId, boundId].filter(Boolean);
  for (const id of named) {
    const treffer = auswahl.find((entry) => entry.connectionId === id);
    if (treffer) return { art: "eindeutig", treffer };
  }
  const [only, second] = auswahl;
  if (only && !second && ungeprueft.length === 0 && named.length === 0) return { art: "eindeutig", treffer: only };
  if (only) return { art: "frage", auswahl, ungeprueft };
  return { art: ungeprueft.length > 0 ? "unbekannt" : "keine", geprueft };
}

/**
 * Treats an exchange as connected even if the server can't reach it, so that the panel keeps the order ticket of this
 * exchange. The user can sell coins only on the exchange that holds them.
 */
const withWayOut = (connection: Connection): Connection =>
  connection.platform === "crypto" && connection.state === "connecting"
    ? { ...connection, state: "connected" }
    : connection;

/** Returns true if the connection chosen in the trade panel must become the active broker. */
export function shouldFollowTradeChoice(
  chosenId: string | null,
  activeId: string | null,
  grund: BrokerReason,
): boolean {
  return Boolean(chosenId) && (chosenId !== activeId || grund !== "chart");
}

/**
 * Returns true if the active broker was set by the trade panel (`grund` is "chart"), but the panel has no account any
 * more. While symbol lists are loading, returns false, because the panel may get its account back.
 */
export function shouldRevertChartChoice(chosenId: string | null, loadsPending: boolean, grund: BrokerReason): boolean {
  return !chosenId && !loadsPending && grund === "chart";
}

/**
 * Returns `found`. Exception: if the user's stored answer for this symbol is another account, returns a choice that
 * makes the panel ask the user again. The other account may have been removed, or may not be connected yet because the
 * bridge is still starting.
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

function entryOf({ id, broker, label, platform }: Connection, handelbar: Tradability): TradeConnectionEntry {
  return { connectionId: id, label: broker || label || id, platform, handelbar };
}
