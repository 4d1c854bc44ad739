import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { createStore } from "../../state/storage/create-store";
import type { ChartOverlayProps } from "../contract";
import { ChartLegend } from "./ChartLegend";

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("the legend names what isn't drawn because older candles are missing, but not if they load quickly", () => {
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
