import { t } from "../../../texts";
import { plainNumber } from "../../../ui/decimal";
import { formatCryptoPrice } from "../figures";
import { isBeyond, makerRunKey, runsAt, stopRun } from "../maker/maker-runs";
import { type ChartOrderLine, type ChartPlanLine, openSize } from "../orders/order-lines";
import { clientOidOfPlaced } from "../orders/placed-orders";
import type { CancelCommand } from "../sending/exchange-commands";
import { pressExchangeCommand } from "../sending/send-exchange-command";
import type { WayOut } from "./way-out";

/** An open order at an exchange that the user can cancel. */
export interface WaitingOrder {
  cancel: CancelCommand;
  /**
   * The details of a futures limit order. They show whether the order may belong to a maker run (a limit order that
   * follows the price). Not set for other orders.
   */
  line?: ChartOrderLine;
  /** The message after the order was cancelled. */
  done: string;
}

interface Asker {
  place: WayOut;
  panelId: string;
  /** Asks the user, and calls `yes` if the order is to be cancelled. */
  ask(yes: () => void): void;
}

/**
 * Cancels an open order after asking the user. Exception: if the order seems to belong to a maker run, the run is
 * stopped instead, without a question. A run keeps replacing its order to follow the price, so the order would be gone
 * before the user has read the question. Until a run has reported a price, its orders can't be recognised, so the user
 * is asked.
 */
export function takeAway(order: WaitingOrder, { panelId, ask }: Asker): void {
  const knownRun = () => {
    const run = order.line && runOfOrder(order.cancel.request, order.line);
    return run?.progress.fernster ? run : undefined;
  };
  const take = () => {
    const run = knownRun();
    if (run) stopRun(run.id);
    else cancel(order, panelId);
  };
  if (knownRun()) take();
  else ask(take);
}

function cancel(order: WaitingOrder, panelId: string, isWanted = false): void {
  void pressExchangeCommand(order.cancel, {
    panelId,
    isWanted,
    onWanted: () => cancel(order, panelId, true),
    done: () => order.done,
    // The returned message stays until the user closes it, because the order may still be in the market.
    failed: ({ message }) => message,
  });
}

/**
 * Returns the active maker run that may have placed the order. The server doesn't say which orders belong to a run. But
 * the order of a run stays near the market price. So an order doesn't count as the run's if its price is further from
 * the market than all prices that the run has reported.
 */
export function runOfOrder({ exchange, symbol }: { exchange: string; symbol: string }, line: ChartOrderLine) {
  if (clientOidOfPlaced(exchange, line.orderId)) return undefined;
  const key = makerRunKey(exchange, symbol, line.seite);
  const aktion = line.art === "schliessen" ? "close" : "open";
  return runsAt(key).find(
    ({ progress: { aktion: own, fernster } }) =>
      own === aktion && !(fernster && isBeyond(key, aktion, line.preis, fernster)),
  );
}

/**
 * Returns the command that cancels a futures order, with the question and the success message for the user. `digits` is
 * the number of decimals of the pair's prices.
 */
export function futuresOrder(exchange: string, symbol: string, line: ChartOrderLine | ChartPlanLine, digits?: number) {
  const request = { symbol, orderId: line.orderId, exchange };
  if ("trigger" in line) return waitingOrder({ kind: "cancelPlan", request }, line.trigger, line.menge, digits);
  const cancel = { kind: "cancel", request: { market: "futures", ...request } } as const;
  return { ...waitingOrder(cancel, line.preis, openSize(line), digits), line };
}

export function waitingOrder(
  cancel: CancelCommand,
  price: number | null,
  size: number,
  digits?: number,
): WaitingOrder & { question: string } {
  const values = { preis: formatCryptoPrice(price, digits), menge: plainNumber(size) };
  const [question, done] =
    cancel.kind === "cancelPlan" ? ["fragePlanLoeschen", "planGeloescht"] : ["frageStornieren", "storniert"];
  return { cancel, question: t(`chartOrder.${question}`, values), done: t(`chartOrder.${done}`, values) };
}
