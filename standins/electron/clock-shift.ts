/**
 * The global object of the main process or the page. `__clockOffset` says how many ms its clock is ahead. Tests can
 * change this at any time.
 */
export interface ShiftedClock {
  __clockOffset?: number;
}

/**
 * Shifts the clock of this process or page by `offset` ms. The function is also sent to the page as text, so it can't
 * use anything outside itself.
 */
export function shiftClock(offset: number): void {
  const clock = globalThis as ShiftedClock;
  const RealDate = Date;
  const now = () => RealDate.now() + (clock.__clockOffset ?? 0);
  clock.__clockOffset = offset;
  globalThis.Date = new Proxy(RealDate, {
    construct: (target, args, newTarget) => Reflect.construct(target, args.length > 0 ? args : [now()], newTarget),
    apply: () => new RealDate(now()).toString(),
    get: (target, name) => (name === "now" ? now : Reflect.get(target, name)),
  });
}
