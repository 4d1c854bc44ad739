import type { MoneyPlaces } from "./money-places";

/** Reaction time: nobody can stop a press or read a new button in less time. */
export const REACTION_MS = 300;

/** For this time after the user turned the wheel or dragged, movements of the page count as caused by the user. */
const COMES_TO_REST_MS = 150;

/** Smaller pointer movements don't count, because a resting hand trembles. */
export const TREMBLE_PX = 3;

const BUTTONS =
  "button, a[href], label, [role=menuitem], [role=menuitemcheckbox], [role=tab], [role=option], [data-money]";

export const buttonAt = (target: EventTarget | null) => (target instanceof Element ? target.closest(BUTTONS) : null);

/** Tracks which button the user has pointed the mouse at. Another button may have moved under the pointer since. */
export class PointerAim {
  /** The button that the user pointed at. */
  meant: Element | null = null;
  /** The earliest time at which the user can have read the label of `meant`, in ms like an event's `timeStamp`. */
  readAt = 0;
  /** When another button than `meant` last moved under the pointer by itself, in ms like an event's `timeStamp`. */
  cameAt = 0;

  /** The button that is under the pointer now. */
  private _under: Element | null = null;
  /** The last position of the pointer on the button that the user pointed at, or where the user last pressed, in px. */
  private _place = { x: -1, y: -1 };
  /** Set while the page moves because of the user's own action, such as a click or scrolling. */
  private _moving: { end: ReturnType<typeof setTimeout>; toReadMs: number } | null = null;

  constructor(private readonly _places: MoneyPlaces) {}

  /** Call when the user points at `button`. The user can't have read its label before the time `readAt`. */
  pointAt(button: Element | null, readAt = 0): void {
    this.meant = this._under = button;
    this.readAt = readAt;
  }

  /** Call at every `pointerover`, `pointermove` and `pointerdown`, to keep track of the button under the pointer. */
  follow({ type, pointerType, clientX: x, clientY: y, target, timeStamp, buttons }: PointerEvent): void {
    if (pointerType !== "mouse") return;
    const button = buttonAt(target);
    const isNew = button !== this._under;
    const hasMoved = Math.hypot(x - this._place.x, y - this._place.y) > TREMBLE_PX;
    if (hasMoved && buttons > 0) this.userMovesPage();
    // In the first branch, the user has moved the pointer: either a clear distance, or a little, but onto another
    // button, while `meant` stayed in its place. In the two `else` branches, the button has moved under the resting
    // pointer.
    if (hasMoved || (isNew && this._buttonAtPlace() === this.meant)) {
      this._place = { x, y };
      this.pointAt(button);
    } else if (isNew && this._moving) this.pointAt(button, timeStamp + this._moving.toReadMs);
    else if (isNew) {
      this._under = button;
      this.cameAt = timeStamp;
    }
    // Measure the next small movements from this point, because a resting hand trembles around its last place on the
    // button that it points at.
    const isResting = buttons === 0 && button === this.meant && timeStamp >= this.readAt;
    if (isResting || type === "pointerdown") this._place = { x, y };
  }

  /**
   * Call after a click or a key press. If this puts a button that can cost money under the pointer, the button accepts
   * no press until the user has had time to read it.
   */
  userActs(): void {
    this._pageMoves(0, REACTION_MS);
  }

  /**
   * Call when the user turns the wheel or drags. The user then watches the buttons move, so the button that gets under
   * the pointer accepts a press at once.
   */
  userMovesPage(): void {
    this._pageMoves(COMES_TO_REST_MS, 0);
  }

  /** Call at every scroll event. Scrolling that goes on after the user's action still counts as caused by the user. */
  pageScrolls(): void {
    if (this._moving) this._pageMoves(COMES_TO_REST_MS, this._moving.toReadMs);
  }

  /**
   * Call before deciding whether to accept a press. If an action of the user, such as scrolling, has just moved the
   * buttons, the button that is now under the pointer counts as the one that the user pointed at (`meant`).
   */
  settle(): void {
    if (!this._moving) return;
    const { end, toReadMs } = this._moving;
    clearTimeout(end);
    this._moving = null;
    this._places.settle();
    const button = this._buttonAtPlace();
    if (button !== this._under) this.pointAt(button, performance.now() + toReadMs);
  }

  private _pageMoves(restsAfterMs: number, toReadMs: number): void {
    clearTimeout(this._moving?.end);
    this._moving = { end: setTimeout(() => this.settle(), restsAfterMs), toReadMs };
  }

  private _buttonAtPlace = () => buttonAt(document.elementFromPoint(this._place.x, this._place.y));
}
