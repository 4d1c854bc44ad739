import { act, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { formatTimeOfDay } from "../texts/times";
import { useToday } from "./when";

afterEach(() => void vi.useRealTimers());

test("a time that is yesterday's by now names its day, though nothing else has changed", () => {
  vi.useFakeTimers({ now: new Date(2026, 8, 16, 23, 59) });
  const View = ({ at }: { at: number }) => <p>{formatTimeOfDay(at, useToday())}</p>;
  render(<View at={new Date(2026, 8, 16, 8).getTime()} />);
  expect(screen.getByText("08:00")).toBeTruthy();
  act(() => void vi.advanceTimersByTime(70_000));
  expect(screen.getByText("16.09., 08:00")).toBeTruthy();
});
