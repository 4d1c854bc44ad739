import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { createStore } from "../../state/storage/create-store";
import type { ChartOverlayProps } from "../contract";
import { ChartLegend } from "./ChartLegend";

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("the legend says what isn't drawn for want of older candles, unless they are there in a moment", () => {
  vi.useFakeTimers();
  const lackingStore = createStore<Record<string, "coming" | "none">>(() => ({ PP: "coming", VWAP: "none" }));
  render(<ChartLegend chart={{ lackingStore, timeframe: "M1" } as unknown as ChartOverlayProps} />);
  const said = () => screen.queryAllByRole("status").map(({ textContent }) => textContent);
  expect(said()).toEqual(["VWAP: So weit reichen die Kerzen in M1 nicht zurück"]);
  act(() => vi.advanceTimersByTime(2000));
  expect(said()).toContain("PP: lädt ältere Kerzen …");
  act(() => lackingStore.setState({}, true));
  expect(said()).toEqual([]);
});
