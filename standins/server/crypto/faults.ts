/**
 * Faults of the exchange when it handles an order. Use `Server.fail` for faults of the connection, such as an error
 * status or a lost answer.
 */
export interface TradeFaults {
  /**
   * Only this share of an order is filled. The rest of a limit order stays open without more fills, and the rest of a
   * market order is cancelled.
   */
  fillShare: number;
  /** This share of the remaining size is filled immediately before a cancel. */
  fillBeforeCancel: number;
  /** How a post-only order fails: "refuse" rejects the request, and "cancel" accepts the order and then cancels it. */
  rejectPostOnly: "refuse" | "cancel";
  /** A cancel fails, and the order stays open. */
  keepOnCancel: true;
  /** An existing order is reported as not found. */
  forgetOrder: true;
  /** The server answers the start of a maker run (a limit order that follows the price) as if it didn't support them. */
  noMakerRunner: true;
}

export class TradeFaultList {
  private readonly faults = new Map<string, { value: unknown; times: number }>();

  /** Activates a fault for the next `times` orders or requests that it applies to. */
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
