import type { Column } from "../../feeds/maths/study";

interface ColumnColours {
  risingAbove: string;
  fallingAbove: string;
  risingBelow: string;
  fallingBelow: string;
}

/** Colours each column by its side of the zero line, and by whether the value has risen since the bar before. */
export const columnColour =
  (value: Column, colours: ColumnColours) =>
  (at: number): string => {
    const isRising = value(at - 1) < value(at);
    if (value(at) >= 0) return isRising ? colours.risingAbove : colours.fallingAbove;
    return isRising ? colours.risingBelow : colours.fallingBelow;
  };
