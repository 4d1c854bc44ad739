import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { ChartOverlayProps } from "../../../chart/contract";
import { LevelChips } from "./LevelChips";
import type { LevelChip } from "./position-lines";

afterEach(cleanup);

test("a level shows whether it is above, below or in view, and a click scales the price axis automatically", () => {
  let top = 200;
  let draw = () => {};
  const applyOptions = vi.fn();
  const chart = {
    chartRef: { current: { paneSize: () => ({ height: 100 }) } },
    seriesRef: { current: { priceToCoordinate: (price: number) => top - price, priceScale: () => ({ applyOptions }) } },
    onFrame: (listener: () => void) => {
      draw = listener;
      return () => {};
    },
    requestFrame: () => {},
  } as unknown as ChartOverlayProps;
  const level: LevelChip = {
    id: "1",
    kind: "be",
    seite: "beide",
    price: 150,
    label: "BE 150.00 · 0.00 USDT",
    titleText: "",
  };
  render(<LevelChips chart={chart} levels={[level]} />);
  const chip = screen.getByRole("button");
  const placeAt = (next: number) => {
    top = next;
    act(draw);
    return chip.dataset.place;
  };
  expect([placeAt(200), placeAt(100), placeAt(400)]).toEqual(["inView", "above", "below"]);
  expect(chip.textContent).toBe("Long+ShortBE 150.00");
  fireEvent.click(chip);
  expect(applyOptions).toHaveBeenCalledWith({ autoScale: true });
});
