import { clamp } from "../../state/numbers";

/** The distance that a mouse reports for one notch of its wheel, in px. */
const NOTCH_PX = 100;

/**
 * Returns the zoom factor for a turn of the wheel. `perNotch` is the factor for one notch towards the user. A trackpad
 * sends dozens of small events for one swipe, so each of them zooms only by its part of a notch.
 */
export function wheelZoom({ deltaX, deltaY, deltaMode, shiftKey }: WheelEvent, perNotch: number): number {
  // While Shift is held, some systems report the wheel as horizontal. Otherwise, a sideways swipe doesn't zoom.
  const turned = deltaY || (shiftKey ? deltaX : 0);
  // If Windows is set to scroll by whole pages, it reports a notch as 1 page.
  const notches = deltaMode === WheelEvent.DOM_DELTA_PAGE ? turned : turned / NOTCH_PX;
  return perNotch ** clamp(notches, -1, 1);
}
