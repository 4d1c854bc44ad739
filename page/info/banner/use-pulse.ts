import { type RefObject, useEffect, useRef } from "react";
import { BeatView } from "../../state/beat";
import { steadyNow } from "../../state/when";

const PERIOD_MS = 2000;
const STEP_MS = 250;
const FAINTEST = 0.25;

/**
 * Makes an icon pulse in steps, together with the price updates. A CSS animation would redraw the icon 60 times a
 * second.
 */
export function usePulse(isOn: boolean): RefObject<SVGSVGElement | null> {
  const icon = useRef<SVGSVGElement>(null);
  useEffect(() => {
    const style = icon.current?.style;
    if (!isOn || !style || matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    const view = new BeatView(() => {
      style.opacity = String(opacityAt(steadyNow()));
    });
    const timer = setInterval(() => view.changed(), STEP_MS);
    return () => {
      clearInterval(timer);
      view.end();
      style.opacity = "";
    };
  }, [isOn]);
  return icon;
}

const opacityAt = (ms: number) => 1 - ((1 - FAINTEST) * (1 - Math.cos((2 * Math.PI * ms) / PERIOD_MS))) / 2;
