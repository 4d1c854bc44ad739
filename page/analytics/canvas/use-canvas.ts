import { type RefObject, useEffect, useRef } from "react";
import { usePlace, usePlaceInSight } from "../../ui";
import type { SharpCanvas } from "./sharp-canvas";

/** For the canvas element that something paints on while it is in sight. `place` is its own name in the page. */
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
