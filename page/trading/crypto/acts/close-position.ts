import type { CryptoFuturesOrderRequest, CryptoPosition } from "../../../state/server/crypto-types";
import { steadyNow } from "../../../state/when";
import { t } from "../../../texts";
import { plainNumber } from "../../../ui/decimal";
import { isTooLate } from "../../commands/press";
import { CommandsStore, isInTheWay, runningAt, whileFree } from "../../commands/running-commands";
import { tellFault } from "../../commands/tell-outcome";
import { withoutDust } from "../decimal-text";
import { hurryClose, leaveAtOnce, makerRunKey, RunsStore, recordMakerFailure, runsAt } from "../maker/maker-runs";
import { type PositionLeft, positionLeft } from "../maker/use-position-left";
import { MakerEntryStore } from "../maker-store";
import { mayRunToClose, type OrderErrorKey } from "../order-rules";
import { ruleOf, useRuleOf } from "../pair/kept-rules";
import { readMeta } from "../pair/pair-facts";
import { knownCryptoPositions, lastCryptoPositions } from "../positions/positions-feed";
import type { RiskGates } from "../risk/use-risk-gates";
import { accountOf, type ExchangeOutcome } from "../sending/exchange-commands";
import { pressExchangeAction, sendExchangeCommand } from "../sending/send-exchange-command";
import { amountToClose, type CloseRequest, closingOrder, freeOf, noteTaken, positionToClose } from "./closing-order";
import { startAsMaker } from "./place-order";
import type { WayOut } from "./way-out";

type Closable = Pick<CryptoPosition, "symbol" | "holdSide" | "available"> & { size?: number };

/** `closes`: in coins, with what a run that is closing a part has left. `fault`: a text of the dictionary. */
export type CloseTerms =
  { ok: true; body: CryptoFuturesOrderRequest; isMaker: boolean; closes: number } | { ok: false; fault: string };

const refused = (errorKey: OrderErrorKey) => ({ ok: false, fault: `cryptoTrade.err.${errorKey}` }) as const;
const NO_RULE = refused("closeRuleUnavailable").fault;

/** The order that would leave now: what a question shows is what is sent. */
export function closeTerms(
  position: Closable,
  { exchange, menge, sofort = false }: Pick<CloseRequest, "exchange" | "menge" | "sofort">,
): CloseTerms {
  const { symbol, holdSide } = position;
  const available = freeOf(position);
  if (!(available > 0)) return { ok: false, fault: "chart.positionHeld" };
  const size = amountToClose(menge, available);
  if (size === null) return refused("amountInvalid");
  const rule = ruleOf(exchange, symbol, "futures");
  const order = closingOrder({ symbol, holdSide, available }, size, rule);
  // Of a size that was there, the exchange's steps have left nothing.
  if (!order.ok) return refused(order.errorKey === "amountInvalid" ? "tooSmall" : order.errorKey);
  const runs = runsAt(makerRunKey(exchange, symbol, holdSide));
  const { aktivSchliessen } = MakerEntryStore.getState().e;
  const isMaker = aktivSchliessen && !sofort && runs.length === 0 && mayRunToClose(rule);
  // A close of all stops them, and their rest goes to the market as well.
  const hurried = menge === undefined ? runs.filter(({ progress }) => progress.aktion === "close") : [];
  const closes = hurried.reduce((sum, { progress }) => sum + Number(progress.restMenge), Number(order.body.size));
  // Not every exchange takes it from what is free, and of what was filled a run may hear later than the list.
  return { ...order, isMaker, closes: Math.min(withoutDust(closes), position.size ?? closes) };
}

/** For a question that stands open while they may change. */
export function useCloseTerms(position: Closable, request: Parameters<typeof closeTerms>[1]): CloseTerms {
  useRuleOf(request.exchange, position.symbol, "futures");
  MakerEntryStore();
  RunsStore();
  return closeTerms(position, request);
}

export interface CloseAsker {
  place: WayOut;
  /** Where the answer is told; "" over the page. */
  panelId: string;
  gates: Pick<RiskGates, "withCommunityAck" | "communityFlag">;
  /** Nothing stands against it, and it leaves now. */
  onLeave?: () => void;
}

/**
 * Closes a position of an exchange or a part of it, from whatever place. Who wants out is asked about an untested exchange,
 * but never reads about the risks of leverage first. That nothing was closed is told once, among the runs' notices, from where
 * it can be pressed for again.
 */
export function closePosition(request: CloseRequest, asker: CloseAsker): void {
  // Where the panel goes while it asks, nobody may follow the positions any more.
  const menge = sizeOf(request);
  asker.gates.withCommunityAck(
    () => void send(request, asker),
    () => noteFailure({ ...request, menge }, t("chartHandel.abgebrochen")),
  );
}

async function send(request: CloseRequest, asker: CloseAsker, isWanted = false): Promise<void> {
  const { exchange, symbol, holdSide, menge, cTime } = request;
  const { panelId, gates, onLeave } = asker;
  const pressedAt = steadyNow();
  const key = makerRunKey(exchange, symbol, holdSide);
  if (isInTheWay(runningAt(CommandsStore.getState(), placeOf(request)), "close"))
    return void tellFault(panelId, t("cryptoTrade.err.inProgress"));
  const toldLast = () => positionToClose(lastCryptoPositions(exchange)?.futures?.positions, request);
  const last = toldLast();
  // A run holds all of it.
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
  const press = {
    panelId,
    pressedAt,
    done: () => t("makerLauf.ausGefuelltZu", values),
    failed: ({ result, message }: ExchangeOutcome) =>
      (result === "refused" || result === "unsent") && noteFailure(request, message) ? null : message,
  };
  const onWanted = () => void send(request, asker, true);
  const outcome = await pressExchangeAction(command, { ...press, isWanted, onWanted }, async () => {
    onLeave?.();
    const started = isMaker && !isTooLate(pressedAt) ? startAsMaker(order, panelId, cTime ?? undefined) : null;
    if (started) return started;
    // Whoever closes all wants out: what goes on there is stopped, and what it has left is seen to at its end.
    if (isAll) leaveAtOnce(key);
    return sendExchangeCommand(command, press);
  });
  if (outcome?.result === "done") noteTaken(terms.position, toldLast(), Number(order.size));
}

type TermsNow =
  (Extract<CloseTerms, { ok: true }> & { position: Closable; isAll: boolean }) | { ok: false; fault: string };

/** Whoever wants out waits for no list, and for no rules, where what was told last says enough. */
async function termsNow(request: CloseRequest, last: Closable | undefined): Promise<TermsNow> {
  const { exchange, symbol, menge } = request;
  // Another press must not begin a close of its own meanwhile.
  const lookUp = (ask: () => Promise<unknown>) => whileFree(placeOf(request), { action: "close" }, ask);
  let position = last;
  // A run that has only just ended may have held the rest.
  if (!position || Number(menge) > freeOf(position)) {
    const answer = knownCryptoPositions(exchange);
    await lookUp(() => answer);
    const told = await answer;
    const { state } = positionLeft(told, request);
    position = state === "unknown" ? asTold(request) : positionToClose(told?.futures?.positions, request);
    if (!position) return { ok: false, fault: t(WHY_NONE[state]) };
  }
  let terms = closeTerms(position, request);
  if (!terms.ok && terms.fault === NO_RULE) {
    await lookUp(() => readMeta(exchange, symbol, "futures").catch(() => null));
    terms = closeTerms(position, request);
  }
  if (!terms.ok) return { ok: false, fault: t(terms.fault) };
  // All that is free may be a part of it: a run that closes the other one goes on.
  const isAll = menge === undefined || Number(terms.body.size) === withoutDust(position.size ?? 0);
  return { ...terms, position, isAll };
}

const placeOf = ({ exchange, symbol, holdSide: side }: CloseRequest) => ({
  account: accountOf(exchange),
  symbol,
  side,
});

/** The word of whoever asks for it, where no list tells. */
const asTold = ({ symbol, holdSide, menge }: CloseRequest): Closable | undefined =>
  menge === undefined ? undefined : { symbol, holdSide, available: Number(menge) };

const WHY_NONE: Record<PositionLeft["state"], string> = {
  held: "chart.positionHeld",
  closed: "chartHandel.positionGeaendert",
  asking: "cryptoTrade.err.exchangeUnreachable",
  unknown: "cryptoTrade.err.exchangeUnreachable",
};

/** Answers whether a notice shows it, with a button to close it now: then nothing else needs to. */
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
