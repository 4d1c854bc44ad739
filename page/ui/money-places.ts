import type { Box } from "./box";
import { isWindowSeen, onWindowSight } from "./window-sight";

const LOOK_MS = 100;

type Places = ReadonlyMap<Element, Box>;

/**
 * Tracks where the buttons that can cost money (`data-money`) are now and where they were a moment ago, so that a press
 * can be refused if it hits a button that has just moved there.
 */
export class MoneyPlaces {
  private _seen = new WeakMap<Element, { since: number; until: number }>();
  private _looks: { at: number; places: Places }[] = [];

  constructor(private readonly _pastMs: number) {
    this.settle();
    setInterval(() => isWindowSeen() && this._look(), LOOK_MS);
    onWindowSight(() => {
      if (!isWindowSeen()) return;
      // Forget where the buttons were, because this wasn't recorded while the window was hidden.
      this._seen = new WeakMap();
      this.settle();
    });
  }

  /**
   * Forgets where the buttons were before. Call when the user knows where they are now, for example because the user's
   * own action has moved the buttons.
   */
  settle(): void {
    this._looks = [{ at: Number.NEGATIVE_INFINITY, places: this._placesOfNow() }];
  }

  /**
   * Returns the button that was at this point at the time `since`, and whose place `button` has taken afterwards. Returns
   * null if there is none.
   */
  replacedBy(button: Element, x: number, y: number, since: number): Element | null {
    const isAt = ({ left, right, top, bottom }: Box) => left <= x && x < right && top <= y && y < bottom;
    // A busy page handles a press late, and may have deleted the right record meanwhile. Then use the oldest one.
    const then = this._looks.findLast(({ at }) => at <= since) ?? this._looks[0];
    const there = [...(then?.places ?? [])].filter(([, box]) => isAt(box)).map(([each]) => each);
    if (there.some((each) => each.contains(button))) return null;
    // Ignore a button that is still at this point: `button` only covers it, for example in a window above.
    return there.findLast((each) => !isAt(each.getBoundingClientRect())) ?? null;
  }

  /** Returns true if `former` had disappeared before `button` appeared. */
  isAfter(former: Element, button: Element): boolean {
    const seen = (each: Element) => this._seen.get(each.closest("[data-money]") ?? each);
    const until = seen(former)?.until;
    return until !== undefined && (seen(button)?.since ?? performance.now()) > until;
  }

  private _look(): void {
    const at = performance.now();
    // Delete old records of where the buttons were. Of those older than `_pastMs`, `replacedBy` needs only the latest.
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
