import type { IPrimitivePaneRenderer, ISeriesPrimitive } from "lightweight-charts";

type Target = Parameters<IPrimitivePaneRenderer["draw"]>[0];

const OPACITY = 0.08;
/** Of the pane's height, and of its shorter side for the width. */
const SHARE = 0.55;

let picture: HTMLImageElement | undefined;

/** One picture for all charts, loaded with the first. Without it a chart simply has no watermark. */
function wordmark(): HTMLImageElement {
  if (!picture) {
    picture = new Image();
    picture.src = "./logo-wordmark.png";
  }
  return picture;
}

/** The wordmark, faint in the middle of the price pane and behind its candles. */
export function createWatermark(): ISeriesPrimitive {
  const image = wordmark();
  const renderer = { draw: (target: Target) => drawWatermark(target, image) };
  const views = [{ zOrder: () => "bottom" as const, renderer: () => renderer }];
  let redraw: (() => void) | undefined;
  return {
    attached: ({ requestUpdate }) => {
      redraw = requestUpdate;
      image.addEventListener("load", redraw);
    },
    detached: () => redraw && image.removeEventListener("load", redraw),
    paneViews: () => views,
  };
}

function drawWatermark(target: Target, image: HTMLImageElement): void {
  // Zero while it loads, and after it failed to.
  if (!(image.naturalHeight > 0)) return;
  target.useMediaCoordinateSpace(({ context, mediaSize }) => {
    const { width, height } = watermarkSize(mediaSize, image.naturalWidth / image.naturalHeight);
    context.globalAlpha = OPACITY;
    context.drawImage(image, (mediaSize.width - width) / 2, (mediaSize.height - height) / 2, width, height);
  });
}

export function watermarkSize(pane: { width: number; height: number }, ratio: number) {
  const width = Math.min(pane.width, pane.height) * SHARE;
  const highest = pane.height * SHARE;
  return width / ratio > highest ? { width: highest * ratio, height: highest } : { width, height: width / ratio };
}
