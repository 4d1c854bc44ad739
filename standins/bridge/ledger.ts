import { roundTo } from "./symbols";

/** As MetaTrader numbers them: type 0 buys, 1 sells, 2 moves money without a trade; entry 0 opens, 1 closes. */
export interface Deal {
  ticket: number;
  time: number;
  symbol: string;
  type: 0 | 1 | 2;
  entry: 0 | 1;
  volume: number;
  price: number;
  profit: number;
  commission: number;
  swap: number;
  fee: number;
}

export interface Booking {
  symbol: string;
  side: "buy" | "sell";
  entry: 0 | 1;
  volume: number;
  price: number;
  profit: number;
  swap: number;
  /** ms */
  at: number;
}

/** A trade server numbers the deals of all its accounts. */
let nextTicket = 90_200_001;

/** The money of an account and the deals that moved it. */
export class Ledger {
  private readonly deals: Deal[] = [];

  constructor(
    public balance: number,
    private readonly perLot: { commission: number; fee?: number },
  ) {}

  /** The user pays in, or out when negative. */
  pay(amount: number, at: number): void {
    this.balance += amount;
    const nothing = { volume: 0, price: 0, commission: 0, swap: 0, fee: 0 };
    this.add({ symbol: "", type: 2, entry: 0, profit: amount, ...nothing }, at);
  }

  record({ symbol, side, entry, volume, price, at, ...booking }: Booking): void {
    const cost = (perLot = 0) => (perLot === 0 ? 0 : -roundTo(perLot * volume, 2));
    const commission = cost(this.perLot.commission);
    const fee = cost(this.perLot.fee);
    const profit = roundTo(booking.profit, 2);
    const swap = roundTo(booking.swap, 2);
    this.balance += profit + commission + swap + fee;
    const type = side === "buy" ? 0 : 1;
    this.add({ symbol, type, entry, volume, price, profit, commission, swap, fee }, at);
  }

  private add(deal: Omit<Deal, "ticket" | "time">, at: number): void {
    this.deals.push({ ticket: nextTicket++, time: Math.floor(at / 1_000), ...deal });
  }

  /** Newest first. */
  since(time: number): Deal[] {
    return this.deals
      .filter((deal) => deal.time * 1_000 >= time)
      .sort((a, b) => b.time - a.time || b.ticket - a.ticket);
  }
}
