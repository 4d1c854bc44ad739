/**
 * What an exchange does wrong with an order it has. What goes wrong on the way (409, 429, 502, an answer that is lost
 * after the order was executed, a 200 with `ok` false) are faults of the route: see `Server.fail`.
 */
export interface TradeFaults {
  /** An order gets this share of its size. The rest of a limit order waits for its cancel, that of a market order ends. */
  fillShare: number;
  /** This share of what is left is filled between the terminal's last look and its cancel. */
  fillBeforeCancel: number;
  /** A maker order is refused outright, or taken and then cancelled by the exchange. */
  rejectPostOnly: "refuse" | "cancel";
  /** A cancel is refused, and the order stays in the market. */
  keepOnCancel: true;
  /** The exchange doesn't find an order that it has. */
  forgetOrder: true;
  /** The maker's server doesn't offer runs of its own. */
  noMakerRunner: true;
}

export class TradeFaultList {
  private readonly faults = new Map<string, { value: unknown; times: number }>();

  /** Meets the next `times` occasions. */
  cause<Name extends keyof TradeFaults>(name: Name, value: TradeFaults[Name], times = 1): void {
    this.faults.set(name, { value, times });
  }

  mend(): void {
    this.faults.clear();
  }

  take<Name extends keyof TradeFaults>(name: Name): TradeFaults[Name] | undefined {
    const fault = this.faults.get(name);
    if (!fault) return undefined;
    if (--fault.times <= 0) this.faults.delete(name);
    return fault.value as TradeFaults[Name];
  }
}
