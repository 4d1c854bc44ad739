import type { Box } from "./box";
import { isWindowSeen, onWindowSight } from "./window-sight";

const LOOK_MS = 100;

type Places = ReadonlyMap<Element, Box>;

/** Where each button that money hangs on lies, and has lain in the last moment. */
export class MoneyPlaces {
  private _seen = new WeakMap<Element, { since: number; until: number }>();
  private _looks: { at: number; places: Places }[] = [];

  constructor(private readonly _pastMs: number) {
    this.settle();
    setInterval(() => isWindowSeen() && this._look(), LOOK_MS);
    onWindowSight(() => {
      if (!isWindowSeen()) return;
      // Which of two was there first, nobody has seen.
      this._seen = new WeakMap();
      this.settle();
    });
  }

  /** Where they lie now is where the user's own doing has put them. */
  settle(): void {
    this._looks = [{ at: Number.NEGATIVE_INFINITY, places: this._placesOfNow() }];
  }

  /** What lay there when a press of that time set out, and does no more. */
  goneFrom(x: number, y: number, time: number): Element | null {
    const isAt = ({ left, right, top, bottom }: Box) => left <= x && x < right && top <= y && y < bottom;
    const { places } = this._looks.findLast(({ at }) => at <= time - this._pastMs) ?? {};
    const there = [...(places ?? [])].filter(([, box]) => isAt(box)).map(([button]) => button);
    return there.some((button) => isAt(button.getBoundingClientRect())) ? null : (there.at(-1) ?? null);
  }

  /** The one was gone before the other came. */
  isAfter(former: Element, button: Element): boolean {
    const seen = (each: Element) => this._seen.get(each.closest("[data-money]") ?? each);
    const until = seen(former)?.until;
    return until !== undefined && (seen(button)?.since ?? performance.now()) > until;
  }

  private _look(): void {
    const at = performance.now();
    // One that is old enough is all that is asked for.
    while (this._looks[1] && this._looks[1].at <= at - this._pastMs) this._looks.shift();
    this._looks.push({ at, places: this._placesOfNow() });
  }

  private _placesOfNow(): Places {
    const now = performance.now();
    const places = new Map<Element, Box>();
    for (const button of document.querySelectorAll("[data-money]")) {
      places.set(button, button.getBoundingClientRect());
      const seen = this._seen.get(button);
      if (seen) seen.until = now;
      else this._seen.set(button, { since: now, until: now });
    }
    return places;
  }
}
