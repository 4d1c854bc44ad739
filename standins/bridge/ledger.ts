import { roundTo } from "./symbols";

/** As MetaTrader numbers them: type 0 buys, 1 sells; entry 0 opens, 1 closes. */
export interface Deal {
  ticket: number;
  time: number;
  symbol: string;
  type: 0 | 1;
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
  /** ms */
  at: number;
}

/** The money of an account and the deals that moved it. */
export class Ledger {
  private readonly deals: Deal[] = [];
  private nextTicket = 90_200_001;

  constructor(
    public balance: number,
    private readonly commissionPerLot: number,
  ) {}

  record({ symbol, side, entry, volume, price, at, ...booking }: Booking): void {
    const commission = -roundTo(this.commissionPerLot * volume, 2);
    const profit = roundTo(booking.profit, 2);
    this.balance += profit + commission;
    this.deals.push({
      ticket: this.nextTicket++,
      time: Math.floor(at / 1_000),
      symbol,
      type: side === "buy" ? 0 : 1,
      entry,
      volume,
      price,
      profit,
      commission,
      swap: 0,
      fee: 0,
    });
  }

  /** Newest first. */
  since(time: number): Deal[] {
    return this.deals
      .filter((deal) => deal.time * 1_000 >= time)
      .sort((a, b) => b.time - a.time || b.ticket - a.ticket);
  }
}
