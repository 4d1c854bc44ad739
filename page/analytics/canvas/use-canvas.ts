import { type RefObject, useEffect, useRef } from "react";
import { usePlace, usePlaceInSight } from "../../ui";
import type { SharpCanvas } from "./sharp-canvas";

/**
 * Returns the ref of a canvas element that `painter` paints while the canvas is in sight. `place` is the name by which
 * the page tracks whether the canvas is in sight.
 */
export function useCanvas(
  place: string,
  painter: Pick<SharpCanvas, "attach" | "setInSight">,
): RefObject<HTMLCanvasElement | null> {
  const canvas = useRef<HTMLCanvasElement>(null);
  usePlace(place, canvas);
  const isInSight = usePlaceInSight(place);
  useEffect(() => painter.setInSight(isInSight), [painter, isInSight]);
  useEffect(() => (canvas.current ? painter.attach(canvas.current) : undefined), [painter]);
  return canvas;
}
