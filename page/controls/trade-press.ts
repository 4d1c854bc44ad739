import type { MouseEvent } from "react";

type Press = MouseEvent<HTMLButtonElement>;

/** For a button that sends an order: after the mouse, a key that is hit by chance must not press it once more. */
export const tradePress = (onPress: (press: Press) => void) => ({
  onClick: (press: Press) => {
    if (press.detail > 0) press.currentTarget.blur();
    onPress(press);
  },
});
