import type { MtTradeCommand } from "../../src/page-api/types";
import type { Clock, Market } from "../types";
import { type Deal, Ledger } from "./ledger";
import { convert } from "./money";
import { netted } from "./netting";
import { checkPriceStep, checkVolume, MT4_CODES, Refusal } from "./refusal";
import { roundTo, type SymbolList, type SymbolSource } from "./symbols";

export interface MtTradeResult {
  success: boolean;
  message: string;
  /** Why the command failed: "retcode_" with MetaTrader's code. */
  error?: string;
  ticket?: string;
}

export type PendingType = "buy_limit" | "sell_limit" | "buy_stop" | "sell_stop";

export interface PendingRequest {
  symbol: string;
  type: PendingType;
  volume: number;
  price: number;
  sl?: number;
  tp?: number;
}

export interface AccountFigures {
  balance: number;
  equity: number;
  margin: number;
  freeMargin: number;
  profit: number;
  currency: string;
}

export interface AccountTerms {
  /**
   * What orders do to the positions. Default: "hedging", so each order opens its own position. "mt4" is hedging, too,
   * but the rest of a partly closed position gets a new ticket. With "netting", each symbol has only one position.
   */
  mode?: "hedging" | "mt4" | "netting";
  currency: string;
  deposit: number;
  leverage: number;
  /** The cost of each deal per lot, in the account's currency. */
  commission: number;
  fee?: number;
  /** The interest per lot and day, in the account's currency. Negative if the trader pays. */
  swap: number;
}

type Side = "buy" | "sell";

interface Position {
  ticket: string;
  source: SymbolSource;
  type: Side;
  volume: number;
  openPrice: number;
  sl: number | null;
  tp: number | null;
  openedAt: number;
}
interface PendingOrder extends PendingRequest {
  ticket: string;
  source: SymbolSource;
  placedAt: number;
}

/** A closed trade of the past, with times in ms. */
export interface PastTrade {
  symbol: string;
  type: Side;
  volume: number;
  openedAt: number;
  openPrice: number;
  closedAt: number;
  closePrice: number;
}

/** Ticket numbers are unique across all accounts. */
let nextTicket = 50_100_001;

const STOP_OUT_LEVEL = 0.5;
const DAY = 86_400_000;

/** A MetaTrader account. Stops and pending orders are checked at each tick. */
export class MtAccount {
  private readonly ledger: Ledger;
  private readonly positions = new Map<string, Position>();
  private readonly pending = new Map<string, PendingOrder>();
  private readonly watched = new Map<string, () => void>();

  constructor(
    private readonly market: Market,
    private readonly clock: Clock,
    readonly symbols: SymbolList,
    readonly terms: AccountTerms,
  ) {
    this.ledger = new Ledger(terms.deposit, terms);
  }

  /** Executes a command, even if its id is repeated, so that tests notice a command that is sent twice. */
  trade(command: MtTradeCommand, isTradingOff = false): MtTradeResult {
    return this.answer(() => {
      if (isTradingOff) throw new Refusal(10027);
      if (command.action === "close") return this.close(this.positionOf(command), command.volume);
      if (command.action === "modify") return this.modify(this.positionOf(command), command);
      if (command.action !== "buy" && command.action !== "sell") throw new Refusal(10013);
      const source = this.tradable(command.symbol);
      checkVolume(source, command.volume);
      return this.open(source, command.action, command.volume, command.sl, command.tp);
    });
  }

  place(request: PendingRequest): MtTradeResult {
    return this.answer(() => {
      const source = this.symbols.get(request.symbol);
      if (!source) throw new Refusal(10021);
      checkVolume(source, request.volume);
      checkPriceStep(source, request.price, 10015);
      const ticket = String(nextTicket++);
      this.pending.set(ticket, { ...request, ticket, source, placedAt: this.clock.now() });
      this.watch(source);
      return ticket;
    });
  }

  margin(symbol: string, side: Side, volume: number): number {
    const source = this.symbols.get(symbol);
    return source ? roundTo(this.marginOf(source, volume, this.priceToOpen(source, side)), 2) : 0;
  }

  pay(amount: number): void {
    this.ledger.pay(amount, this.clock.now());
  }

  figures(): AccountFigures {
    const open = [...this.positions.values()];
    const profit = open.reduce((sum, position) => sum + this.profitOf(position) + this.swapOf(position), 0);
    const margin = open.reduce((sum, { source, volume, openPrice }) => {
      return sum + this.marginOf(source, volume, openPrice);
    }, 0);
    const equity = this.ledger.balance + profit;
    return {
      balance: roundTo(this.ledger.balance, 2),
      equity: roundTo(equity, 2),
      margin: roundTo(margin, 2),
      freeMargin: roundTo(equity - margin, 2),
      profit: roundTo(profit, 2),
      currency: this.terms.currency,
    };
  }

  positionRecords(): Record<string, unknown>[] {
    return [...this.positions.values()].map((position) => {
      const { ticket, source, type, volume, openPrice, sl, tp, openedAt } = position;
      const profitAt = (price: number | null) => (price === null ? null : roundTo(this.profitOf(position, price), 2));
      return {
        ticket,
        symbol: source.symbol.name,
        type,
        volume,
        openPrice,
        currentPrice: this.priceToClose(position),
        sl,
        tp,
        profit: roundTo(this.profitOf(position), 2),
        slProfit: profitAt(sl),
        tpProfit: profitAt(tp),
        openTime: new Date(openedAt).toISOString(),
      };
    });
  }

  orderRecords(): Record<string, unknown>[] {
    return [...this.pending.values()].map(({ ticket, symbol, type, volume, price, sl = null, tp = null, placedAt }) => {
      return { ticket, symbol, type, volume, price, sl, tp, state: "placed", time: new Date(placedAt).toISOString() };
    });
  }

  dealsOf(days: number): Deal[] {
    return this.ledger.since(this.clock.now() - days * DAY);
  }

  /** Adds a closed trade of the past, at the prices of that time. */
  tradeInThePast(symbol: string, type: Side, volume: number, openedAt: number, closedAt: number): void {
    const source = this.symbols.get(symbol);
    if (!source) return;
    const at = (time: number) => this.symbols.quote(source, time);
    const openPrice = type === "buy" ? at(openedAt).ask : at(openedAt).bid;
    const closePrice = type === "buy" ? at(closedAt).bid : at(closedAt).ask;
    this.addPastTrade({ symbol, type, volume, openedAt, openPrice, closedAt, closePrice });
  }

  /** Adds a closed trade of the past. The balance stays the same, because the deposit already includes the profit. */
  addPastTrade({ symbol, type, volume, openedAt, openPrice, closedAt, closePrice }: PastTrade): void {
    const source = this.symbols.get(symbol);
    if (!source) return;
    const position = { ticket: "", source, type, volume, openPrice, sl: null, tp: null, openedAt };
    const { balance } = this.ledger;
    this.book(0, position, openPrice, 0, openedAt);
    this.book(1, position, closePrice, this.profitOf(position, closePrice), closedAt);
    this.ledger.balance = balance;
  }

  /** Adds an open position that was opened in the past, at the price of that time. */
  hold(symbol: string, type: Side, volume: number, openedAt: number): void {
    const source = this.symbols.get(symbol);
    if (!source) return;
    const { bid, ask } = this.symbols.quote(source, openedAt);
    const openPrice = type === "buy" ? ask : bid;
    const ticket = String(nextTicket++);
    const position = { ticket, source, type, volume, openPrice, sl: null, tp: null, openedAt };
    this.positions.set(ticket, position);
    this.book(0, position, openPrice, 0, openedAt);
    this.watch(source);
  }

  private answer(act: () => string): MtTradeResult {
    try {
      return { success: true, message: "Ausgeführt", ticket: act() };
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      const code = this.terms.mode === "mt4" ? MT4_CODES[error.retcode] : error.retcode;
      return { success: false, message: error.message, error: `retcode_${code}` };
    }
  }

  private open(source: SymbolSource, type: Side, volume: number, sl?: number, tp?: number): string {
    const openPrice = this.priceToOpen(source, type);
    const order: Position = {
      ticket: String(nextTicket++),
      source,
      type,
      volume,
      openPrice,
      sl: sl || null,
      tp: tp || null,
      openedAt: this.clock.now(),
    };
    this.checkStops(order);
    const isNetting = this.terms.mode === "netting";
    const held = isNetting ? [...this.positions.values()].find((other) => other.source === source) : undefined;
    const position = held ? netted(held, order) : order;
    const marginOf = (one?: Position) => (one ? this.marginOf(source, one.volume, one.openPrice) : 0);
    if (marginOf(position) - marginOf(held) > this.figures().freeMargin) throw new Refusal(10019);
    if (held && held.type !== type) this.bookOpposite(held, order);
    else this.book(0, order, openPrice, 0);
    if (held && held.ticket !== position?.ticket) this.positions.delete(held.ticket);
    if (position) this.positions.set(position.ticket, position);
    this.watch(source);
    return order.ticket;
  }

  /** Records an order that has closed `held` or a part of it, and may have opened a position on the other side. */
  private bookOpposite(held: Position, { source, type, volume, openPrice: price }: Position): void {
    const closed = { ...held, volume: Math.min(held.volume, volume) };
    this.ledger.record({
      symbol: source.symbol.name,
      side: type,
      entry: volume > held.volume ? 2 : 1,
      volume,
      price,
      profit: this.profitOf(closed, price),
      swap: this.swapOf(closed),
      at: this.clock.now(),
    });
  }

  private close(position: Position, wanted?: number): string {
    const { ticket, source } = position;
    this.tradable(source.symbol.name);
    const volume = wanted ?? position.volume;
    // A position may always be closed completely, even if it is smaller than the broker's smallest volume.
    if (volume !== position.volume) checkVolume(source, volume);
    if (volume > position.volume) throw new Refusal(10014);
    const price = this.priceToClose(position);
    const part = { ...position, volume };
    this.book(1, part, price, this.profitOf(part, price));
    position.volume = roundTo(position.volume - volume, 8);
    const isMt4 = this.terms.mode === "mt4";
    if (position.volume === 0 || isMt4) this.positions.delete(ticket);
    if (position.volume > 0 && isMt4) {
      const rest = { ...position, ticket: String(nextTicket++) };
      this.positions.set(rest.ticket, rest);
    }
    this.unwatch(source);
    return ticket;
  }

  private modify(position: Position, { sl, tp }: MtTradeCommand): string {
    this.tradable(position.source.symbol.name);
    const changed = { ...position, sl: sl ?? position.sl, tp: tp ?? position.tp };
    this.checkStops(changed);
    this.positions.set(position.ticket, changed);
    return position.ticket;
  }

  private positionOf({ ticket }: MtTradeCommand): Position {
    const position = this.positions.get(String(ticket));
    if (!position) throw new Refusal(10013);
    return position;
  }

  private tradable(symbol: string | undefined): SymbolSource {
    const source = this.symbols.get(symbol ?? "");
    if (!source) throw new Refusal(10021);
    if (!this.market.isOpen(source.instrument)) throw new Refusal(10018);
    return source;
  }

  /**
   * Throws if a stop or target isn't a multiple of the tick size, has already been reached, or is too close to the
   * current price.
   */
  private checkStops(position: Position): void {
    const { sl, tp, source } = position;
    const { stops_level, point } = source.symbol;
    for (const level of [sl, tp]) if (level !== null) checkPriceStep(source, level, 10016);
    const sign = position.type === "buy" ? 1 : -1;
    const price = this.priceToClose(position);
    const distance = stops_level * point;
    if (sl !== null && (price - sl) * sign <= distance) throw new Refusal(10016);
    if (tp !== null && (tp - price) * sign <= distance) throw new Refusal(10016);
  }

  private onTick(source: SymbolSource): void {
    const isOf = (other: { source: SymbolSource }) => other.source.instrument === source.instrument;
    for (const position of [...this.positions.values()].filter(isOf)) {
      const { type, sl, tp } = position;
      const price = this.priceToClose(position);
      const sign = type === "buy" ? 1 : -1;
      const isHit = (sl !== null && (price - sl) * sign <= 0) || (tp !== null && (price - tp) * sign >= 0);
      if (isHit) this.close(position);
    }
    for (const order of [...this.pending.values()].filter(isOf)) {
      const side = order.type.startsWith("buy") ? "buy" : "sell";
      const price = this.priceToOpen(order.source, side);
      const isBelow = order.type === "buy_limit" || order.type === "sell_stop";
      if (isBelow ? price > order.price : price < order.price) continue;
      this.pending.delete(order.ticket);
      this.answer(() => this.open(order.source, side, order.volume, order.sl, order.tp));
      this.unwatch(order.source);
    }
    this.stopOut();
  }

  /** Closes the positions with the largest losses, as the broker does, until the equity covers half of the margin. */
  private stopOut(): void {
    for (let { equity, margin } = this.figures(); margin > 0 && equity < margin * STOP_OUT_LEVEL; ) {
      const [worst] = [...this.positions.values()].sort((a, b) => this.profitOf(a) - this.profitOf(b));
      if (!worst || !this.market.isOpen(worst.source.instrument)) return;
      this.close(worst);
      ({ equity, margin } = this.figures());
    }
  }

  private watch(source: SymbolSource): void {
    const { instrument } = source;
    if (!this.watched.has(instrument)) {
      this.watched.set(
        instrument,
        this.market.onTick(instrument, () => this.onTick(source)),
      );
    }
  }

  private unwatch({ instrument }: SymbolSource): void {
    const open = [...this.positions.values(), ...this.pending.values()];
    if (open.some((other) => other.source.instrument === instrument)) return;
    this.watched.get(instrument)?.();
    this.watched.delete(instrument);
  }

  private book(entry: 0 | 1, position: Position, price: number, profit: number, at = this.clock.now()): void {
    const { source, type, volume } = position;
    const isMt4 = this.terms.mode === "mt4";
    // MetaTrader 4 lists closed orders instead of deals: one record for the whole trade, with the side of the position.
    if (isMt4 && entry === 0) return;
    const side = entry === 0 || isMt4 ? type : opposite(type);
    const swap = entry === 0 ? 0 : this.swapOf(position, at);
    this.ledger.record({ symbol: source.symbol.name, side, entry, volume, price, profit, swap, at });
  }

  /** Returns the swap for this volume. If a position is closed in parts, each part pays its own swap. */
  private swapOf({ volume, openedAt }: Position, at = this.clock.now()): number {
    const days = Math.floor((at - openedAt) / DAY);
    return days > 0 ? days * volume * this.terms.swap : 0;
  }

  private priceToOpen(source: SymbolSource, side: Side): number {
    const { bid, ask } = this.symbols.quote(source);
    return side === "buy" ? ask : bid;
  }

  private priceToClose({ source, type }: Position): number {
    return this.priceToOpen(source, opposite(type));
  }

  private profitOf(position: Position, price = this.priceToClose(position)): number {
    const { source, type, volume, openPrice } = position;
    const move = type === "buy" ? price - openPrice : openPrice - price;
    return this.inAccountCurrency(move * volume * source.contractSize, source);
  }

  private marginOf(source: SymbolSource, volume: number, price: number): number {
    return this.inAccountCurrency((price * volume * source.contractSize) / this.terms.leverage, source);
  }

  private inAccountCurrency(amount: number, { symbol }: SymbolSource): number {
    return convert(this.market, amount, symbol.profit, this.terms.currency);
  }
}

const opposite = (side: Side): Side => (side === "buy" ? "sell" : "buy");
