/*
 * Which account gets this order? An account is a `Connection`: a MetaTrader account or an exchange.
 *
 * A trade panel asks `accountOfPanel`. The first step that knows the answer decides:
 *
 * 1. While an account's symbols load, nobody is asked and nothing is sent,     accounts/symbols/symbol-list-status.ts
 *    unless the user has named one that is known to trade the symbol
 * 2. Only accounts that trade the symbol count: yes, no, or not known yet      tradability.ts
 * 3. His answer in this panel, until he chooses or marks another account       `answer` in trading/use-panel-connection.ts
 * 4. The account of the chart marked "trade here"; he is asked while it's away  trade-target.ts
 * 5. The account chosen for the symbol in the panel's link group, or in itself  `showInPanel` in workspace/panel-links.ts
 * 6. The only one left, unless the user has named another
 * 7. His answer in this panel before the page was loaded                       state/trade-choices.ts
 * 8. The one that was the only one until now, if he trades with it already     `heldBrokerId` of the broker store
 * 9. He is asked
 *
 * The main panel's account then becomes the active broker, which the rest of the page shows. Orders of menu and shortcut
 * go through the main panel, and none goes out while a chart marked "trade here" can't be traded from.
 *
 * An account that was named and is away is never replaced by another one.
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
  /** His answer in the panel: whatever was chosen before holds no longer for it. */
  answeredId: string | undefined;
  /** Of the chart that is marked "trade here". */
  targetId: string | undefined;
  /** The same, while it is away. */
  awayId: string | undefined;
  /** Some chart is, whether or not its account is known yet. */
  isMarked: boolean;
  boundId: string | undefined;
  remembered: TradeChoices;
  /** Until now the only one for the symbol, and the user trades with it already. */
  heldId: string | null;
}

export interface PanelAccount {
  choice: TradeConnectionChoice;
  connectionId: string | null;
  /** The user was asked, and can be asked again. */
  isPicked: boolean;
  /** Others could be meant by now. */
  isHeld: boolean;
}

export function accountOfPanel(question: PanelQuestion): PanelAccount {
  const { symbol, connections, symbolsByConnection, answeredId, heldId } = question;
  const isLoading = question.isLoading && !isNamedListed(question);
  // What was meant before that chart was marked holds no longer.
  const isAway = answeredId === undefined && isTargetAway(question);
  const targetId = answeredId ?? (isAway ? question.awayId : question.targetId);
  const boundId = isAway || answeredId !== undefined ? undefined : question.boundId;
  // Nor does an answer that was given while the chosen account was away serve for the next time: he is asked again.
  const remembered = isAway || boundId ? {} : question.remembered;
  const found = chooseTradeConnection(symbol, connections, symbolsByConnection, boundId, isLoading, targetId);
  const choice =
    found.art === "eindeutig" ? unlessAnotherWasMeant(found, remembered, symbol, [boundId, targetId]) : found;
  const open = choice.art === "frage" ? choice.auswahl : [];
  const ids = open.map(({ connectionId }) => connectionId);
  // Chosen for the symbol since, it would stay whatever is asked.
  const isAnswered =
    choice.art === "eindeutig" && choice.treffer.connectionId === answeredId && answeredId !== question.boundId;
  const pickedId = isAnswered ? choice.treffer.connectionId : rememberedTradeChoice(remembered, symbol, open);
  // Never in the place of one that the user has named and that is away.
  const isNamed = Boolean(targetId || boundId) || Object.hasOwn(remembered, symbol);
  const isHeld = pickedId === null && !isNamed && heldId !== null && ids.includes(heldId);
  return {
    choice,
    connectionId: pickedId ?? (isHeld ? heldId : choice.art === "eindeutig" ? choice.treffer.connectionId : null),
    isPicked: pickedId !== null,
    isHeld,
  };
}

/** Whom the user has named waits for no other account's list. */
function isNamedListed({ symbol, connections, symbolsByConnection, ...question }: PanelQuestion): boolean {
  const { answeredId, targetId, isMarked, boundId, remembered } = question;
  const unmarkedId = isMarked ? undefined : (boundId ?? (Object.hasOwn(remembered, symbol) && remembered[symbol]));
  const namedId = answeredId ?? targetId ?? unmarkedId;
  const named = connections.find(({ id, enabled }) => id === namedId && enabled !== false);
  return named !== undefined && isTradeableOn(named, symbol, symbolsByConnection) === "ja";
}

function isTargetAway({ awayId, connections, symbol, symbolsByConnection }: PanelQuestion): boolean {
  const away = connections.find(({ id }) => id === awayId);
  return away !== undefined && isTradeableOn({ ...away, state: "connected" }, symbol, symbolsByConnection) !== "nein";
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
 * Which connection the trade panel sends a symbol's orders to. Where more than one could be meant the user is asked:
 * an order must never go to another account than he thinks.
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

/** Coins can be sold in the exchange's ticket alone. It stays while the server says that it can't reach the exchange. */
const withWayOut = (connection: Connection): Connection =>
  connection.platform === "crypto" && connection.state === "connecting"
    ? { ...connection, state: "connected" }
    : connection;

/** Whether the active broker must move to the connection that was chosen in the trade panel. */
export function shouldFollowTradeChoice(
  chosenId: string | null,
  activeId: string | null,
  grund: BrokerReason,
): boolean {
  return Boolean(chosenId) && (chosenId !== activeId || grund !== "chart");
}

/** Whether the trade panel must hand back the broker that it made active. */
export function shouldRevertChartChoice(chosenId: string | null, loadsPending: boolean, grund: BrokerReason): boolean {
  return !chosenId && !loadsPending && grund === "chart";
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

function entryOf({ id, broker, label, platform }: Connection, handelbar: Tradability): TradeConnectionEntry {
  return { connectionId: id, label: broker || label || id, platform, handelbar };
}
