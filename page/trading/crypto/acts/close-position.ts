import type { CryptoFuturesOrderRequest, CryptoPosition } from "../../../state/server/crypto-types";
import { steadyNow } from "../../../state/steady-clock";
import { t } from "../../../texts";
import { plainNumber } from "../../../ui/decimal";
import { CommandsStore, isInTheWay, runningAt, whileFree } from "../../commands/running-commands";
import { tellFault, tellOutcome } from "../../commands/tell-outcome";
import { withoutDust } from "../decimal-text";
import type { CloseRequest } from "../maker/close-requests";
import { hurryClose, makerRunKey, RunsStore, recordMakerFailure, runsAt } from "../maker/maker-runs";
import { type PositionLeft, positionLeft } from "../maker/use-position-left";
import { MakerEntryStore } from "../maker-store";
import { mayRunToClose, type OrderErrorKey } from "../order-rules";
import { ruleOf, useRuleOf } from "../pair/kept-rules";
import { readMeta } from "../pair/pair-facts";
import { knownCryptoPositions, lastCryptoPositions } from "../positions/positions-feed";
import type { RiskGates } from "../risk/use-risk-gates";
import { amountToClose, closingOrder, positionToClose, pressClose } from "../sending/close-order";
import { accountOf, nameOfCommand } from "../sending/exchange-commands";
import { startOrderRun } from "../sending/start-order-run";
import type { WayOut } from "./way-out";

type Closable = Pick<CryptoPosition, "symbol" | "holdSide" | "available">;

export type CloseTerms =
  { ok: true; body: CryptoFuturesOrderRequest; isMaker: boolean } | { ok: false; errorKey: OrderErrorKey };

/** The order that would leave now: what a question shows is what is sent. */
export function closeTerms(
  position: Closable,
  { exchange, menge, sofort = false }: Pick<CloseRequest, "exchange" | "menge" | "sofort">,
): CloseTerms {
  const { symbol, holdSide, available } = position;
  const size = amountToClose(menge, available);
  if (size === null) return { ok: false, errorKey: "amountInvalid" };
  const rule = ruleOf(exchange, symbol, "futures");
  const order = closingOrder(position, size, rule);
  // Of a size that was there, the exchange's steps have left nothing.
  if (!order.ok) return { ok: false, errorKey: order.errorKey === "amountInvalid" ? "tooSmall" : order.errorKey };
  const isFree = runsAt(makerRunKey(exchange, symbol, holdSide)).length === 0;
  const { aktivSchliessen } = MakerEntryStore.getState().e;
  return { ...order, isMaker: aktivSchliessen && !sofort && isFree && mayRunToClose(rule) };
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
  /** Where the answer is told. */
  panelId: string;
  gates: Pick<RiskGates, "withCommunityAck" | "communityFlag">;
}

/**
 * Closes a position of an exchange or a part of it, from whatever place. Who wants out is asked about an untested exchange,
 * but never reads about the risks of leverage first. That nothing was closed is told there, and stays among the runs' notices,
 * from where it can be pressed for again.
 */
export function closePosition(request: CloseRequest, asker: CloseAsker): void {
  const { withCommunityAck } = asker.gates;
  withCommunityAck(
    () => void send(request, asker),
    () => noteFailure(request, t("chartHandel.abgebrochen")),
  );
}

async function send(request: CloseRequest, asker: CloseAsker, isWanted = false): Promise<void> {
  const { exchange, symbol, holdSide, menge } = request;
  const { panelId, gates } = asker;
  const pressedAt = steadyNow();
  const fail = (text: string) => {
    noteFailure(request, text);
    tellFault(panelId, text, null);
  };
  const place = { account: accountOf(exchange), symbol, side: holdSide };
  if (isInTheWay(runningAt(CommandsStore.getState(), place), "close"))
    return void tellFault(panelId, t("cryptoTrade.err.inProgress"));
  // Another press must not begin a close of its own meanwhile.
  const lookUp = (ask: () => Promise<unknown>) => whileFree(place, { action: "close" }, ask);

  let told = lastCryptoPositions(exchange);
  let position: Closable | undefined = positionToClose(told?.futures?.positions, request);
  if (!position && menge === undefined && hurryClose(makerRunKey(exchange, symbol, holdSide))) return;
  // Whoever wants out waits for no list that says enough. A run that has only just ended may have held the rest.
  if (!position || Number(menge) > withoutDust(position.available)) {
    await lookUp(async () => {
      told = await knownCryptoPositions(exchange);
    });
    position = told ? positionToClose(told.futures?.positions, request) : asTold(request);
  }
  if (!position) return fail(t(WHY_NONE[positionLeft(told, request).state]));
  let terms = closeTerms(position, request);
  if (!terms.ok && terms.errorKey === "closeRuleUnavailable") {
    await lookUp(() => readMeta(exchange, symbol, "futures").catch(() => null));
    terms = closeTerms(position, request);
  }
  if (!terms.ok) return fail(t(`cryptoTrade.err.${terms.errorKey}`));

  const order = { ...terms.body, exchange, ...gates.communityFlag() };
  const values = { symbol, seite: t(`makerLauf.seite.${holdSide}`), menge: order.size };
  const outcome = await pressClose({
    request: order,
    position,
    asMaker: terms.isMaker,
    startRun: () => {
      const pricePrecision = ruleOf(exchange, symbol, "futures")?.pricePrecision;
      if (!startOrderRun({ request: order, pricePrecision, cTime: request.cTime ?? undefined })) return false;
      const told = { id: "", name: nameOfCommand({ kind: "order", request: order }), panelId };
      tellOutcome(told, { result: "done", message: "" }, { text: t("chartHandel.schliessenGuenstig", values) });
      return true;
    },
    panelId,
    isWanted,
    pressedAt,
    onWanted: () => void send(request, asker, true),
    done: () => t("makerLauf.ausGefuelltZu", values),
  });
  if (outcome?.result === "refused" || outcome?.result === "unsent") noteFailure(request, outcome.message);
}

/** The word of whoever asks for it, where no list can be had. */
const asTold = ({ symbol, holdSide, menge }: CloseRequest): Closable | undefined =>
  menge === undefined ? undefined : { symbol, holdSide, available: Number(menge) };

const WHY_NONE: Record<PositionLeft["state"], string> = {
  held: "chart.positionHeld",
  closed: "chartHandel.positionGeaendert",
  asking: "cryptoTrade.err.exchangeUnreachable",
  unknown: "cryptoTrade.err.exchangeUnreachable",
};

function noteFailure(request: CloseRequest, text: string): void {
  const { exchange, symbol, holdSide, cTime } = request;
  const all = () => plainNumber(positionLeft(lastCryptoPositions(exchange), request).size);
  const key = makerRunKey(exchange, symbol, holdSide);
  recordMakerFailure(key, text, "close", request.menge ?? all(), cTime ?? undefined);
}
