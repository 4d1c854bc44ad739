import type { CryptoFuturesOrderRequest, CryptoPosition } from "../../../state/server/crypto-types";
import { steadyNow } from "../../../state/when";
import { t } from "../../../texts";
import { plainNumber } from "../../../ui/decimal";
import { isTooLate } from "../../commands/press";
import { CommandsStore, isInTheWay, runningAt, whileFree } from "../../commands/running-commands";
import { tellFault } from "../../commands/tell-outcome";
import { withoutDust } from "../decimal-text";
import {
  hurryClose,
  isClosingAt,
  leaveAtOnce,
  makerRunKey,
  RunsStore,
  recordMakerFailure,
  runsAt,
} from "../maker/maker-runs";
import { type PositionLeft, positionLeft } from "../maker/use-position-left";
import { MakerEntryStore } from "../maker-store";
import { mayRunToClose, type OrderErrorKey } from "../order-rules";
import { lastChangeAt, unsettledFor, wakeExchange } from "../pair/account-news";
import { ruleOf, useRuleOf } from "../pair/kept-rules";
import { readMeta } from "../pair/pair-facts";
import { type Closable, freeOf, noteTaken } from "../positions/free-coins";
import { knownCryptoPositions, lastCryptoPositions, positionsAskedAt } from "../positions/positions-feed";
import type { RiskGates } from "../risk/use-risk-gates";
import { accountOf, type ExchangeOutcome } from "../sending/exchange-commands";
import { pressExchangeAction, sendExchangeCommand } from "../sending/send-exchange-command";
import { amountToClose, type CloseRequest, closingOrder, positionToClose } from "./closing-order";
import { startAsMaker } from "./place-order";
import type { WayOut } from "./way-out";

/**
 * The order that closes a position, or the reason why there is none.
 *
 * - `closes`: how many coins will be closed in total. If the whole position is closed, this includes the coins that
 *   active maker runs (limit orders that follow the price) should close and haven't closed yet.
 * - `fault`: the key of the text that says why the position can't be closed.
 */
export type CloseTerms =
  { ok: true; body: CryptoFuturesOrderRequest; isMaker: boolean; closes: number } | { ok: false; fault: string };

const refused = (errorKey: OrderErrorKey) => ({ ok: false, fault: `cryptoTrade.err.${errorKey}` }) as const;
const NO_RULE = refused("closeRuleUnavailable").fault;

/** Returns the order that would close the position now. Used for questions to the user as well as for sending. */
export function closeTerms(
  position: Closable,
  { exchange, menge, sofort = false }: Pick<CloseRequest, "exchange" | "menge" | "sofort">,
): CloseTerms {
  const { symbol, holdSide } = position;
  const available = freeOf(exchange, position);
  if (!(available > 0)) return { ok: false, fault: "chart.positionHeld" };
  const size = amountToClose(menge, available);
  if (size === null) return refused("amountInvalid");
  const rule = ruleOf(exchange, symbol, "futures");
  const order = closingOrder({ symbol, holdSide, available }, size, rule);
  if (!order.ok) return refused(order.errorKey);
  const runs = runsAt(makerRunKey(exchange, symbol, holdSide));
  const { aktivSchliessen } = MakerEntryStore.getState().e;
  const isMaker = aktivSchliessen && !sofort && runs.length === 0 && mayRunToClose(rule);
  // Closing the whole position also stops the maker runs that are closing a part of it. The coins that these runs
  // haven't closed yet are then closed at the market price, so count them, too.
  const hurried = menge === undefined ? runs.filter(({ progress }) => progress.aktion === "close") : [];
  const closes = hurried.reduce((sum, { progress }) => sum + Number(progress.restMenge), Number(order.body.size));
  // Return at most the position's size, because some coins may be counted twice: some exchanges count coins as
  // available although a maker run is already closing them, and a run may learn of its fills later than the list of
  // positions does.
  return { ...order, isMaker, closes: Math.min(withoutDust(closes), position.size ?? closes) };
}

/** Returns the result of `closeTerms`, and renders again whenever that result may have changed. */
export function useCloseTerms(position: Closable, request: Parameters<typeof closeTerms>[1]): CloseTerms {
  useRuleOf(request.exchange, position.symbol, "futures");
  MakerEntryStore();
  RunsStore();
  return closeTerms(position, request);
}

export interface CloseAsker {
  place: WayOut;
  /** The panel that shows the outcome. If this is an empty string, the message floats over the page. */
  panelId: string;
  gates: Pick<RiskGates, "withCommunityAck" | "communityFlag">;
  /** Called when nothing prevents the close any more, just before it is sent. */
  onLeave?: () => void;
  /** Called after the close was sent, unless it was refused. It may still be unclear whether it was carried out. */
  onSent?: () => void;
}

/**
 * Closes all or part of a position at an exchange. If the exchange is untested, the user must accept that first. The
 * warning about leverage isn't shown, so that it can't delay the close. If nothing was closed, the user gets one
 * message, usually a notice with a button to try again.
 */
export function closePosition(request: CloseRequest, asker: CloseAsker): void {
  // Read the size before asking the user, because the positions may be unknown if the panel is closed meanwhile.
  const menge = sizeOf(request);
  asker.gates.withCommunityAck(
    () => void send(request, asker),
    () => noteFailure({ ...request, menge }, t("chartHandel.abgebrochen")),
  );
}

async function send(request: CloseRequest, asker: CloseAsker, isWanted = false): Promise<void> {
  const { exchange, symbol, holdSide, menge, cTime } = request;
  const { panelId, gates, onLeave, onSent } = asker;
  const pressedAt = steadyNow();
  const key = makerRunKey(exchange, symbol, holdSide);
  if (isInTheWay(runningAt(CommandsStore.getState(), placeOf(request)), "close"))
    return void tellFault(panelId, t("cryptoTrade.err.inProgress"));
  const last = positionToClose(lastCryptoPositions(exchange)?.futures?.positions, request);
  // If all coins of the position are reserved because a maker run (a limit order that follows the price) is closing it,
  // stop the run, so that the remaining coins can be closed at the market price.
  if (!last && menge === undefined && hurryClose(key)) return;
  const terms = await termsNow(request, last);
  if (!terms.ok) {
    if (!noteFailure(request, terms.fault)) tellFault(panelId, terms.fault, null);
    return;
  }
  const { isMaker, isAll } = terms;
  const order = { ...terms.body, exchange, ...gates.communityFlag() };
  const command = { kind: "order", request: order } as const;
  const values = { symbol, seite: t(`makerLauf.seite.${holdSide}`), menge: order.size };
  const rest = stillOpen(request, terms.position);
  const press = {
    panelId,
    pressedAt,
    done: () => [t("makerLauf.ausGefuelltZu", values), ...rest].join(" · "),
    failed: ({ result, message }: ExchangeOutcome) => {
      const why = result === "refused" && isReserved(request) ? t("chart.positionHeld") : message;
      return (result === "refused" || result === "unsent") && noteFailure(request, why) ? null : why;
    },
  };
  const onWanted = () => void send(request, asker, true);
  const sent = await pressExchangeAction(command, { ...press, isWanted, onWanted }, async () => {
    onLeave?.();
    const started = isMaker && !isTooLate(pressedAt) ? startAsMaker(order, panelId, cTime ?? undefined) : null;
    if (started) return started;
    // To close the whole position, also stop all maker runs (limit orders that follow the price) for this pair and
    // side. If a stopped run was closing a part of the position, `takeCloseIntent` later decides whether to close the
    // rest of that part.
    if (isAll) leaveAtOnce(key);
    const outcome = await sendExchangeCommand(command, press);
    if (outcome.result === "done") {
      noteTaken(exchange, terms.position, Number(order.size));
      // `freeOf` subtracts the closed coins until a list shows the close, so have the list read again soon.
      wakeExchange(exchange);
    }
    return outcome;
  });
  if (sent && sent.result !== "refused" && sent.result !== "unsent") onSent?.();
}

type TermsNow =
  (Extract<CloseTerms, { ok: true }> & { position: Closable; isAll: boolean }) | { ok: false; fault: string };

/** The positions are requested at least every 20 s. If the last answer is older than this, they can't be read now. */
const POSITIONS_OLD_MS = 25_000;

/**
 * Returns what the success message must add if less is closed than the user wanted, because other orders reserve the
 * remaining coins. Returns nothing if the list of positions may not show the current size: right after a change of the
 * account, while a maker run buys or sells, and while the list can't be read.
 */
function stillOpen({ exchange, symbol, holdSide, menge }: CloseRequest, { size = 0, available }: Closable): string[] {
  const isOld = unsettledFor(exchange) > 0 || steadyNow() - positionsAskedAt(exchange) > POSITIONS_OLD_MS;
  const isSure = !isOld && runsAt(makerRunKey(exchange, symbol, holdSide)).length === 0;
  const reserved = withoutDust(size - available);
  const wantsMore = menge === undefined || Number(menge) > available;
  return isSure && wantsMore && reserved > 0 ? [t("makerLauf.seiteNochOffen", { menge: plainNumber(reserved) })] : [];
}

/** Returns the order to send. Loads positions and rules only if the last known ones aren't enough, to lose no time. */
async function termsNow(request: CloseRequest, last: Closable | undefined): Promise<TermsNow> {
  const { exchange, symbol, holdSide, menge } = request;
  // During the request, block other commands for this position, so that another press doesn't start a second close.
  const lookUp = (ask: () => Promise<unknown>) => whileFree(placeOf(request), { action: "close" }, ask);
  let position = last;
  // If too few coins seem to be available, the list of positions may be outdated: a maker run that has just ended may
  // have released its coins since. So request the positions again.
  if (!position || Number(menge) > freeOf(exchange, position)) {
    const answer = knownCryptoPositions(exchange);
    await lookUp(() => answer);
    const told = await answer;
    const { state } = positionLeft(told, request);
    const positions = told?.futures?.positions;
    // The list may be late, and still count the coins of an order that was just cancelled as reserved. But the coins of
    // an active maker run are really reserved. And if a close has failed since the account last changed, another order
    // may really reserve some coins. Then close only the free ones, or the exchange could refuse every further press.
    const key = makerRunKey(exchange, symbol, holdSide);
    const hasFree = positionToClose(positions, request) !== undefined;
    const isHeld = isClosingAt(key) || (hasFree && hasFailedClose(key, lastChangeAt(exchange)));
    const isReleased = unsettledFor(exchange) > 0 && !isHeld;
    const listed = isReleased ? positions?.map(asReleased) : positions;
    position = state === "unknown" ? asTold(request) : positionToClose(listed, request);
    if (!position) return { ok: false, fault: t(WHY_NONE[state]) };
  }
  let terms = closeTerms(position, request);
  if (!terms.ok && terms.fault === NO_RULE) {
    await lookUp(() => readMeta(exchange, symbol, "futures").catch(() => null));
    terms = closeTerms(position, request);
  }
  if (!terms.ok) return { ok: false, fault: t(terms.fault) };
  // If `isAll` is true, all maker runs for this position are stopped. So a requested amount (`menge`) only counts as
  // all if it is as large as the whole position. If it is only as large as the available coins, a maker run may be
  // closing the other coins, and this run must continue.
  const isAll = menge === undefined || Number(terms.body.size) === withoutDust(position.size ?? 0);
  return { ...terms, position, isAll };
}

const placeOf = ({ exchange, symbol, holdSide: side }: CloseRequest) => ({
  account: accountOf(exchange),
  symbol,
  side,
});

/** Returns true if there is a notice about an attempt to close the position that has failed since `sinceMs`. */
const hasFailedClose = (key: string, sinceMs: number): boolean =>
  Object.values(RunsStore.getState().runs).some(({ key: of, outcome }) => {
    const isFailure = outcome?.aktion === "close" && outcome.art === "fehler";
    return of === key && isFailure && outcome.zeitMs >= sinceMs;
  });

const asReleased = (position: CryptoPosition) => ({ ...position, available: position.size });

/** Returns the position as the request describes it, for when no list of positions is available. */
const asTold = ({ symbol, holdSide, menge }: CloseRequest): Closable | undefined =>
  menge === undefined ? undefined : { symbol, holdSide, available: Number(menge) };

const WHY_NONE: Record<PositionLeft["state"], string> = {
  held: "chart.positionHeld",
  closed: "chartHandel.positionGeaendert",
  asking: "cryptoTrade.err.exchangeUnreachable",
  unknown: "cryptoTrade.err.exchangeUnreachable",
};

/** Returns true if, according to the last list of positions, waiting orders are to close the whole position. */
function isReserved(request: CloseRequest): boolean {
  const told = lastCryptoPositions(request.exchange);
  return positionLeft(told, request).state === "held" && !positionToClose(told?.futures?.positions, request);
}

/** Shows a notice with a button to try again. Returns false if no notice could be shown (see `recordMakerFailure`). */
function noteFailure(request: CloseRequest, text: string): boolean {
  const { exchange, symbol, holdSide, cTime } = request;
  return recordMakerFailure(
    makerRunKey(exchange, symbol, holdSide),
    text,
    "close",
    sizeOf(request),
    cTime ?? undefined,
  );
}

const sizeOf = (request: CloseRequest): string =>
  request.menge ?? plainNumber(positionLeft(lastCryptoPositions(request.exchange), request).size);
