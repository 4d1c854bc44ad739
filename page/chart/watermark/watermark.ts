import type { IPrimitivePaneRenderer, ISeriesPrimitive } from "lightweight-charts";

type Target = Parameters<IPrimitivePaneRenderer["draw"]>[0];

const OPACITY = 0.08;
/**
 * The largest height of the watermark, as a share of the pane's height, and its largest width, as a share of the pane's
 * shorter side.
 */
const SHARE = 0.55;

let picture: HTMLImageElement | undefined;

/** Returns the picture, which all charts share. If it can't be loaded, the charts have no watermark. */
function wordmark(): HTMLImageElement {
  if (!picture) {
    picture = new Image();
    picture.src = "./logo-wordmark.png";
  }
  return picture;
}

/** Creates the watermark: the faint wordmark in the middle of the price pane, behind the candles. */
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
  // The height is 0 while the picture is loading, and if loading has failed.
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
