import { type RefObject, useEffect, useRef } from "react";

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

/** Paints on a canvas whenever `paint` is another one, or the canvas has another size; at most once a frame. */
export function usePaintedCanvas(canvas: RefObject<HTMLCanvasElement | null>, paint: (sheet: Sheet) => void): void {
  const latest = useRef(paint);
  const redraw = useRef(() => {});
  useEffect(() => {
    const element = canvas.current;
    if (!element) return;
    let frame = 0;
    redraw.current = () => {
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        paintOn(element, latest.current);
      });
    };
    const observer = new ResizeObserver(redraw.current);
    // Told in dots of the screen, it also hears of another scale.
    observer.observe(element, { box: "device-pixel-content-box" });
    // The theme is changed on the root.
    const themes = new MutationObserver(redraw.current);
    themes.observe(document.documentElement, { attributeFilter: ["class", "style"] });
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
      themes.disconnect();
    };
  }, [canvas]);
  useEffect(() => {
    latest.current = paint;
    redraw.current();
  }, [paint]);
}

function paintOn(canvas: HTMLCanvasElement, paint: (sheet: Sheet) => void): void {
  const { clientWidth: width, clientHeight: height } = canvas;
  // Behind another tab it has no size.
  if (width < 10 || height < 10) return;
  const [dotsWide, dotsHigh] = [width, height].map((size) => Math.round(size * devicePixelRatio)) as [number, number];
  if (canvas.width !== dotsWide) canvas.width = dotsWide;
  if (canvas.height !== dotsHigh) canvas.height = dotsHigh;
  const context = canvas.getContext("2d");
  if (!context) return;
  context.setTransform(devicePixelRatio, 0, 0, devicePixelRatio, 0, 0);
  context.clearRect(0, 0, width, height);
  const style = getComputedStyle(canvas);
  const tone = (name: string) => style.getPropertyValue(`--c-${name}`);
  const ink = {
    text: tone("text-tertiary"),
    grid: tone("border-subtle"),
    separator: tone("border"),
    last: tone("text-primary"),
    paper: tone("bg-card"),
  };
  paint({ context, width, height, dot: 1 / devicePixelRatio, ink });
}
