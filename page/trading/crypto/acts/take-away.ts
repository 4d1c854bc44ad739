import { t } from "../../../texts";
import { plainNumber } from "../../../ui/decimal";
import { formatCryptoPrice } from "../figures";
import { isBeyond, makerRunKey, runsAt, stopRun } from "../maker/maker-runs";
import { type ChartOrderLine, type ChartPlanLine, openSize } from "../orders/order-lines";
import type { CancelCommand } from "../sending/exchange-commands";
import { pressExchangeCommand, pressedOrders } from "../sending/send-exchange-command";
import type { WayOut } from "./way-out";

/** An order that waits at an exchange, as a place shows it. */
export interface WaitingOrder {
  cancel: CancelCommand;
  /** Of a futures order in the market: by this a maker run's is known. */
  line?: ChartOrderLine;
  /** What to say once it is gone. */
  done: string;
}

interface Asker {
  place: WayOut;
  panelId: string;
  /** Asks the user. `yes` takes the order away. */
  ask(yes: () => void): void;
}

/**
 * Takes an order out of the market, from whatever place. One that a maker run has placed is moved while the user still reads
 * a question, and the next one lies there: only the run itself can be stopped. Which one that is nobody knows before the run
 * has told its price.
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
    // It still waits in the market: that stays until it was read.
    failed: ({ message }) => message,
  });
}

/**
 * The run that goes on and has placed the order, which its server doesn't name. It follows the market, which would have filled
 * any other one that it came past: whatever still waits beyond its furthest price is another one.
 */
export function runOfOrder({ exchange, symbol }: { exchange: string; symbol: string }, line: ChartOrderLine) {
  if (pressedOrders.has(line.orderId)) return undefined;
  const key = makerRunKey(exchange, symbol, line.seite);
  const aktion = line.art === "schliessen" ? "close" : "open";
  return runsAt(key).find(
    ({ progress: { aktion: own, fernster } }) =>
      own === aktion && !(fernster && isBeyond(key, aktion, line.preis, fernster)),
  );
}

/** Of the futures market, as a chart draws it. `digits`: of the pair's prices, where they are known. */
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
