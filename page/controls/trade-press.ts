import type { MouseEvent } from "react";

type Press = MouseEvent<HTMLButtonElement>;

/**
 * Returns the click handler for a button that sends an order. After a mouse click, the button loses the focus, so that
 * an accidental key press can't send a second order.
 */
export const tradePress = (onPress: (press: Press) => void) => ({
  onClick: (press: Press) => {
    if (press.detail > 0) press.currentTarget.blur();
    onPress(press);
  },
});
