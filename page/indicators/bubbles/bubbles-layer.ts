import { kitTime } from "../../chart/kit";
import { inView, type Pane, SeriesLayer } from "../../chart/series-layer";
import { formatUsdShort } from "../../ui";
import { writeWithHalo } from "../overlays/halo-text";
import type { LiqBubbleAggregate } from "./liq-bubbles";

export interface ShownBubbles {
  bubbles: readonly LiqBubbleAggregate[];
  /** The largest amount of all. */
  maxUsd: number;
  colours: { text: string; background: string };
}

const RGB: Readonly<Record<LiqBubbleAggregate["seite"], string>> = { long: "239,68,68", short: "34,197,94" };
const LEAST_RADIUS = 2.5;
const LABEL_FROM_RADIUS = 10;
/** Two sides, and a bubble reaches at most into the second candle beside its own. */
const BESIDE = 4;

export const createBubblesLayer = () => new SeriesLayer<ShownBubbles>({ paint: { top: paint } });

function paint({ context, chart, series, width, height }: Pane, { bubbles, maxUsd, colours }: ShownBubbles): void {
  const scale = chart.timeScale();
  const largest = largestRadius(scale.options().barSpacing);
  context.font = "11px monospace";
  context.textAlign = "center";
  context.textBaseline = "middle";
  for (const { time, price, usd, seite } of inView(chart, bubbles, BESIDE)) {
    const x = scale.timeToCoordinate(kitTime(time));
    const y = series.priceToCoordinate(price);
    if (x === null || y === null || x < -largest || x > width + largest || y < -largest || y > height + largest)
      continue;
    const radius = bubbleRadius(usd, maxUsd, largest);
    context.beginPath();
    context.arc(x, y, radius, 0, 2 * Math.PI);
    context.fillStyle = `rgba(${RGB[seite]},0.32)`;
    context.fill();
    context.lineWidth = 1;
    context.strokeStyle = `rgba(${RGB[seite]},0.85)`;
    context.stroke();
    if (radius < LABEL_FROM_RADIUS) continue;
    context.fillStyle = colours.text;
    writeWithHalo(context, formatUsdShort(usd), x, y, colours.background);
  }
}

export const largestRadius = (barSpacing: number): number => Math.max(3.5, Math.min(26, 1.6 * barSpacing));

/** The area grows with the amount. */
export const bubbleRadius = (usd: number, maxUsd: number, largest: number): number =>
  LEAST_RADIUS + (maxUsd > 0 ? (largest - LEAST_RADIUS) * Math.sqrt(usd / maxUsd) : 0);
