import type { Box } from "../../ui/box";

/** Texts that had to leave their lines stay in the order of their prices: beyond another one they would seem to belong elsewhere. */
export class PriceOrder {
  private readonly _placed: { y: number; middle: number }[] = [];

  /** `y` is where its price lies. */
  allows(y: number, box: Box): boolean {
    const middle = middleOf(box);
    return this._placed.every(
      (other) => other.y === y || (other.y < y ? other.middle <= middle : other.middle >= middle),
    );
  }

  note(y: number, box: Box): void {
    this._placed.push({ y, middle: middleOf(box) });
  }
}

const middleOf = ({ top, bottom }: Box) => (top + bottom) / 2;
