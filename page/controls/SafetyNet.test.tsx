import { act, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { SafetyNet } from "./SafetyNet";

afterEach(() => vi.useRealTimers());

test("a part that failed is shown again by itself once it no longer throws", () => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => {});
  let isOdd = true;
  const Part = () => {
    if (isOdd) throw new Error("odd");
    return <p>prices</p>;
  };
  render(
    <SafetyNet>
      <Part />
    </SafetyNet>,
  );
  const pass = () => act(() => vi.advanceTimersByTime(300_000));
  pass();
  expect(screen.queryByText("prices")).toBeNull();
  isOdd = false;
  pass();
  expect(screen.queryByText("prices")).not.toBeNull();
});
