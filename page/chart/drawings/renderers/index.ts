import type { DrawingType } from "../drawing";
import { fibonacci } from "./fibonacci";
import { arrow, horizontal, ray, trendline, vertical } from "./lines";
import { rectangle } from "./rectangle";
import type { DrawingRenderer } from "./renderer";

const RENDERERS: Readonly<Record<DrawingType, DrawingRenderer>> = {
  horizontal,
  vertical,
  trendline,
  ray,
  arrow,
  rectangle,
  fib: fibonacci,
};

export const drawingRendererFor = (type: DrawingType): DrawingRenderer => RENDERERS[type];
