import { kitTime } from "../../chart/kit";
import type { Pane } from "../../chart/pane";
import { inView, SeriesLayer } from "../../chart/series-layer";
import { textBox } from "../../chart/texts/paint-texts";
import type { TextRoom } from "../../chart/texts/text-room";
import { formatUsdShort } from "../../ui";
import type { LiqBubbleAggregate } from "./liq-bubbles";

export interface ShownBubbles {
  bubbles: readonly LiqBubbleAggregate[];
  /** The amount of the largest bubble. */
  maxUsd: number;
  colours: { text: string };
}

const RGB: Readonly<Record<LiqBubbleAggregate["seite"], string>> = { long: "239,68,68", short: "34,197,94" };
const LEAST_RADIUS = 2.5;
const LABEL_FROM_RADIUS = 10;
const LABEL_HEIGHT = 13;
/** How many bubbles beyond each edge of the view to paint, too, because parts of these circles may be in view. */
const BESIDE = 4;

export const createBubblesLayer = () =>
  new SeriesLayer<ShownBubbles>({ paint: { top: paint }, texts: { rank: "trades", write } });

function paint(pane: Pane, shown: ShownBubbles): void {
  const { context } = pane;
  for (const { x, y, radius, seite } of placedBubbles(pane, shown)) {
    context.beginPath();
    context.arc(x, y, radius, 0, 2 * Math.PI);
    context.fillStyle = `rgba(${RGB[seite]},0.32)`;
    context.fill();
    context.lineWidth = 1;
    context.strokeStyle = `rgba(${RGB[seite]},0.85)`;
    context.stroke();
  }
}

function write(room: TextRoom, pane: Pane, shown: ShownBubbles): void {
  const look = { font: "11px monospace", colour: shown.colours.text };
  const labelled = placedBubbles(pane, shown).filter(({ radius }) => radius >= LABEL_FROM_RADIUS);
  for (const { x, y, usd } of labelled.sort((a, b) => b.usd - a.usd)) {
    const text = formatUsdShort(usd);
    room.write(text, look, [textBox(pane.context, text, look, { x, align: "center", y, height: LABEL_HEIGHT })]);
  }
}

function placedBubbles({ chart, series, width, height }: Pane, { bubbles, maxUsd }: ShownBubbles) {
  const scale = chart.timeScale();
  const largest = largestRadius(scale.options().barSpacing);
  return inView(chart, bubbles, BESIDE).flatMap(({ time, price, usd, seite }) => {
    const x = scale.timeToCoordinate(kitTime(time));
    const y = series.priceToCoordinate(price);
    if (x === null || y === null || x < -largest || x > width + largest || y < -largest || y > height + largest)
      return [];
    return [{ x, y, usd, seite, radius: bubbleRadius(usd, maxUsd, largest) }];
  });
}

export const largestRadius = (barSpacing: number): number => Math.max(3.5, Math.min(26, 1.6 * barSpacing));

/** Returns the radius of a bubble. The area grows with the amount, so the radius grows more slowly. */
export const bubbleRadius = (usd: number, maxUsd: number, largest: number): number =>
  LEAST_RADIUS + (maxUsd > 0 ? (largest - LEAST_RADIUS) * Math.sqrt(usd / maxUsd) : 0);
