import type { MouseEvent } from "react";

type Press = MouseEvent<HTMLButtonElement>;

/**
 * Returns the mouse handlers for a button that sends an order. After a mouse click, the button loses the focus, so that
 * an accidental key press can't send a second order.
 */
export const tradePress = (onPress: (press: Press) => void) => ({
  onClick: (press: Press) => {
    if (press.detail > 0) press.currentTarget.blur();
    onPress(press);
  },
  // The user pressed the button, but moves away before releasing it, to send no order. So a key mustn't send it, either.
  onMouseLeave: ({ buttons, currentTarget }: Press) => {
    if (buttons > 0) currentTarget.blur();
  },
});
