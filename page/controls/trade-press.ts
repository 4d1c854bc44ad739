import type { KeyboardEvent, MouseEvent } from "react";

type Press = MouseEvent<HTMLButtonElement>;

/** For a button that sends an order: one for each press that was meant. */
export const tradePress = (onPress: (press: Press) => void) => ({
  onKeyDown: ignoreRepeat,
  onClick: (press: Press) => {
    // The second click of a double click.
    if (press.detail > 1) return;
    // After the mouse, a key that is hit by chance must not press the button once more.
    if (press.detail > 0) press.currentTarget.blur();
    onPress(press);
  },
});

/** A key that is held down presses the button again and again: that is one order. */
function ignoreRepeat(event: KeyboardEvent): void {
  if (event.repeat) event.preventDefault();
}
