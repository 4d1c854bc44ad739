import { tidy } from "./amounts";
import type { HoldSide } from "./futures-book";
import { positionOrder, readPosition, readSize } from "./order-request";
import { isWaiting, type Order, type Orders } from "./orders";
import type { Pair, Touch } from "./pairs";
import { TradeRefusal } from "./refusal";

interface Settings {
  geduldSek: number;
  maxAbstandProzent: number | null;
  minAbstandMs: number;
  abstandTicks: number;
  nachAblauf: "liegenlassen" | "abbrechen";
}

interface Run {
  id: string;
  kennung: string;
  pair: Pair;
  position: { holdSide: HoldSide; action: "open" | "close" };
  size: number;
  settings: Settings;
  startedAt: number;
  startPrice: number;
  order: Order | null;
  /** The size that was filled by the orders before the current one. */
  filled: number;
  steps: number;
  rejections: number;
  movedAt: number;
  stopped: boolean;
  laeuft: boolean;
  status: Record<string, unknown>;
}

interface MakerRunsParts {
  orders: Orders;
  touchOf(symbol: string): Touch;
  futuresPair(symbol: unknown): Pair;
  now(): number;
}

const MAX_REJECTIONS = 5;

/**
 * Simulates the server's maker runs: limit orders that follow the price until they are filled, even while the terminal
 * is closed.
 */
export class MakerRuns {
  private readonly runs: Run[] = [];

  constructor(private readonly parts: MakerRunsParts) {}

  start(id: string, body: Record<string, unknown>): void {
    const { seite: side, handlung: action, leverageAcknowledged: leverage_acknowledged } = body;
    const pair = this.parts.futuresPair(body.symbol);
    if (typeof body.einstellungen !== "object" || !body.einstellungen) throw new TradeRefusal("invalid_body");
    const now = this.parts.now();
    const run: Run = {
      id,
      kennung: String(body.kennung),
      pair,
      position: readPosition({ side, action, leverage_acknowledged }),
      size: readSize(body.menge, pair),
      settings: body.einstellungen as Settings,
      startedAt: now,
      startPrice: this.parts.touchOf(pair.symbol).last,
      order: null,
      filled: 0,
      steps: 0,
      rejections: 0,
      movedAt: 0,
      stopped: false,
      laeuft: true,
      status: {},
    };
    this.runs.push(run);
    this.follow(run);
  }

  /** Stops the maker run with this id. Default: stops all maker runs. */
  stop(id?: string): void {
    for (const run of this.runs) if (!id || run.id === id) run.stopped = true;
    this.step();
  }

  step(): void {
    for (const run of this.runs) if (run.laeuft) this.follow(run);
  }

  records() {
    return this.runs.map(({ id, laeuft, kennung, status }) => ({ id, laeuft, kennung, status }));
  }

  private follow(run: Run): void {
    const { pair, position, settings } = run;
    if (run.order && isWaiting(run.order)) run.rejections = 0;
    else if (run.order) this.finishOrder(run);
    if (!run.laeuft) return;
    const { last } = this.parts.touchOf(pair.symbol);
    const buys = positionOrder(position).side === "buy";
    const reason = this.reasonToStop(run, buys ? last - run.startPrice : run.startPrice - last);
    if (restOf(run) <= 0) this.end(run, "gefuellt");
    else if (reason) this.giveUp(run, reason);
    else {
      const behind = (settings.abstandTicks + run.rejections) * 10 ** -pair.pricePrecision;
      this.trail(run, Number((buys ? last - behind : last + behind).toFixed(pair.pricePrecision)));
    }
  }

  private reasonToStop({ stopped, settings, startedAt, startPrice }: Run, away: number): string | undefined {
    const { geduldSek, maxAbstandProzent } = settings;
    if (stopped) return "abbruch";
    if (geduldSek > 0 && this.parts.now() - startedAt >= geduldSek * 1000) return "zeit";
    return maxAbstandProzent && (away / startPrice) * 100 >= maxAbstandProzent ? "abstand" : undefined;
  }

  private trail(run: Run, target: number): void {
    const { order, settings, movedAt } = run;
    if (!order) this.place(run, target);
    else if (order.price !== target && this.parts.now() - movedAt >= settings.minAbstandMs) this.move(run, target);
    if (run.laeuft) this.report(run);
  }

  private place(run: Run, price: number): void {
    const { pair, position } = run;
    try {
      const request = { pair, ...positionOrder(position), size: restOf(run), price, postOnly: true };
      run.order = this.parts.orders.place(request, `run-${run.id}-${run.steps}`);
      run.movedAt = this.parts.now();
    } catch (error) {
      if (!(error instanceof TradeRefusal)) throw error;
      if (isPostOnlyRefusal(error)) this.reject(run);
      else this.end(run, "fehler", false, error.code);
    }
  }

  /**
   * Counts an order that was rejected because the price had already moved past it. Ends the run after too many
   * rejections.
   */
  private reject(run: Run): void {
    if (++run.rejections >= MAX_REJECTIONS) this.end(run, "ablehnungen");
  }

  private move(run: Run, price: number): void {
    if (!this.cancel(run)) return;
    if (restOf(run) > 0) {
      run.steps++;
      this.place(run, price);
    } else this.end(run, "gefuellt");
  }

  private giveUp(run: Run, grund: string): void {
    const cancels = run.stopped || run.settings.nachAblauf === "abbrechen";
    if (cancels && !this.cancel(run)) return;
    this.end(run, grund, run.order !== null);
  }

  /** Cancels the run's order. If this fails and the order is still open, ends the run and returns false. */
  private cancel(run: Run): boolean {
    try {
      if (run.order) this.parts.orders.cancel(run.order.orderId);
    } catch (error) {
      if (!(error instanceof TradeRefusal)) throw error;
      if (run.order && isWaiting(run.order)) {
        this.end(run, "storno_fehlgeschlagen", true);
        return false;
      }
    }
    run.filled = filledOf(run);
    run.order = null;
    return true;
  }

  /** Call if the run's order was filled, or was cancelled by the exchange or the user. */
  private finishOrder(run: Run): void {
    const { order } = run;
    run.filled = filledOf(run);
    run.order = null;
    if (order?.stornoGrund === "post_only_cancel") this.reject(run);
    else if (order?.status === "canceled") this.end(run, "fremd_storniert");
  }

  private end(run: Run, grund: string, orderOffen = false, text?: string): void {
    const gefuellt = filledOf(run);
    const rest = tidy(run.size - gefuellt);
    const anpassungen = run.steps;
    run.laeuft = false;
    if (rest <= 0) run.status = { art: "gefuellt", anpassungen };
    else if (gefuellt > 0)
      run.status = {
        art: "teilgefuellt",
        anpassungen,
        gefuellt: String(gefuellt),
        rest: String(rest),
        grund,
        orderOffen,
      };
    else run.status = text ? { art: "fehler", text } : { art: "beendet", grund, orderOffen };
  }

  private report(run: Run): void {
    run.status = {
      art: "laeuft",
      orderPreis: run.order?.price ?? null,
      anpassungen: run.steps,
      seitMs: this.parts.now() - run.startedAt,
      restMenge: String(tidy(run.size - filledOf(run))),
    };
  }
}

const isPostOnlyRefusal = ({ more }: TradeRefusal) => String(more.message).includes("post_only");

const filledOf = ({ filled, order }: Run) => tidy(filled + (order?.filled ?? 0));

/** Returns the size that isn't filled yet. The fills of the current order count only after this order has ended. */
const restOf = (run: Run) => tidy(run.size - run.filled);
