import type { Box } from "../../ui/box";

/**
 * Keeps texts that had to move away from their lines in the order of their prices. Otherwise, a text could seem to
 * belong to another line.
 */
export class PriceOrder {
  private readonly _placed: { y: number; middle: number }[] = [];

  /**
   * Returns true if the texts stay in the order of their prices when a new text is placed in `box`. `y` is the y
   * coordinate of the new text's price.
   */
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
