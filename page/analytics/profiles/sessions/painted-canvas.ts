import { type RefObject, useEffect, useRef, useState } from "react";
import { SharpCanvas } from "../../canvas/sharp-canvas";
import { useCanvas } from "../../canvas/use-canvas";

/** A cleared canvas. All sizes are in CSS pixels. */
export interface Sheet {
  context: CanvasRenderingContext2D;
  width: number;
  height: number;
  /** The size of a device pixel, in CSS pixels. */
  dot: number;
  /** The colours of the current theme. */
  ink: { text: string; grid: string; separator: string; last: string; paper: string };
}

/** Returns the ref of a canvas that is repainted whenever `paint` or the theme changes. */
export function usePaintedCanvas(place: string, paint: (sheet: Sheet) => void): RefObject<HTMLCanvasElement | null> {
  const latest = useRef(paint);
  const [painter] = useState(
    () =>
      new SharpCanvas((context, width, height) =>
        latest.current({ context, width, height, dot: 1 / context.getTransform().a, ink: inkOf(context.canvas) }),
      ),
  );
  const canvas = useCanvas(place, painter);
  useEffect(() => {
    latest.current = paint;
    painter.redraw();
  }, [painter, paint]);
  useEffect(() => {
    // A change of the theme changes the class or the style of the root element.
    const themes = new MutationObserver(() => painter.redraw());
    themes.observe(document.documentElement, { attributeFilter: ["class", "style"] });
    return () => themes.disconnect();
  }, [painter]);
  return canvas;
}

function inkOf(canvas: HTMLCanvasElement): Sheet["ink"] {
  const style = getComputedStyle(canvas);
  const tone = (name: string) => style.getPropertyValue(`--c-${name}`);
  return {
    text: tone("text-tertiary"),
    grid: tone("border-subtle"),
    separator: tone("border"),
    last: tone("text-primary"),
    paper: tone("bg-card"),
  };
}
