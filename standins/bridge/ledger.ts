import { roundTo } from "./symbols";

/**
 * A deal with MetaTrader's numbers. `time` is in seconds. `type`: 0 is a buy, 1 a sell, 2 a deposit or withdrawal.
 * `entry`: 0 opens a position, 1 closes it, 2 closes it and opens the opposite one.
 */
export interface Deal {
  ticket: number;
  time: number;
  symbol: string;
  type: 0 | 1 | 2;
  entry: 0 | 1 | 2;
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
  entry: 0 | 1 | 2;
  volume: number;
  price: number;
  profit: number;
  swap: number;
  /** The time of the deal, in ms. */
  at: number;
}

/** Deal numbers are unique across all accounts, as on a real trade server. */
let nextTicket = 90_200_001;

/** The balance of an account, and the deals that changed it. */
export class Ledger {
  private readonly deals: Deal[] = [];

  constructor(
    public balance: number,
    private readonly perLot: { commission: number; fee?: number },
  ) {}

  /** Records a deposit, or a withdrawal if the amount is negative. */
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

  /** Returns the deals since `time` (in ms), oldest first, as MetaTrader does. */
  since(time: number): Deal[] {
    return this.deals
      .filter((deal) => deal.time * 1_000 >= time)
      .sort((a, b) => a.time - b.time || a.ticket - b.ticket);
  }
}
