/** In host and page alike: the ms by which their clock is ahead; a test may change it while they run. */
export interface ShiftedClock {
  __clockOffset?: number;
}

/** Lets this process or document live in the time of its world. Also sent to the page as text, so it stands alone. */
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
