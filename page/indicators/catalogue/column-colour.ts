import type { Column } from "../../feeds/maths/study";

interface ColumnColours {
  risingAbove: string;
  fallingAbove: string;
  risingBelow: string;
  fallingBelow: string;
}

/** By the side of zero that a column stands on, and whether it is higher than the one before. */
export const columnColour =
  (value: Column, colours: ColumnColours) =>
  (at: number): string => {
    const isRising = value(at - 1) < value(at);
    if (value(at) >= 0) return isRising ? colours.risingAbove : colours.fallingAbove;
    return isRising ? colours.risingBelow : colours.fallingBelow;
  };
