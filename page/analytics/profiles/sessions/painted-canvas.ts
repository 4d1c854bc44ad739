import { type RefObject, useEffect, useRef, useState } from "react";
import { SharpCanvas } from "../../canvas/sharp-canvas";
import { useCanvas } from "../../canvas/use-canvas";

/** A cleared canvas, measured in the page's pixels. */
export interface Sheet {
  context: CanvasRenderingContext2D;
  width: number;
  height: number;
  /** The size of one of the screen's own. */
  dot: number;
  /** In the theme's tones. */
  ink: { text: string; grid: string; separator: string; last: string; paper: string };
}

/** For a canvas that is painted whenever `paint` is another one, or the page has another look. */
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
    // The theme is changed on the root.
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
