import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import "./tooltip-layer";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it("shows the text of the hovered element after a moment, and never for one that is gone", () => {
  const { unmount } = render(
    <button type="button" data-tooltip="Closes the position">
      <i>X</i>
    </button>,
  );
  fireEvent.pointerOver(screen.getByText("X"));
  expect(screen.queryByRole("tooltip")).toBeNull();
  vi.runAllTimers();
  const bubble = screen.getByRole("tooltip");
  expect(bubble.textContent).toBe("Closes the position");
  expect(screen.getByRole("button").getAttribute("aria-describedby")).toBe(bubble.id);

  fireEvent.pointerOver(document.body);
  expect(screen.queryByRole("tooltip")).toBeNull();

  fireEvent.pointerOver(screen.getByText("X"));
  unmount();
  vi.runAllTimers();
  expect(screen.queryByRole("tooltip")).toBeNull();
});

it("leaves a pressed button alone until the pointer returns to it: its outcome may stand there", () => {
  render(
    <button type="button" data-tooltip="An order is under way">
      Buy
    </button>,
  );
  const button = screen.getByRole("button");
  const hover = (element: Element) => {
    fireEvent.pointerOver(element);
    vi.runAllTimers();
    return screen.queryByRole("tooltip") !== null;
  };
  expect(hover(button)).toBe(true);
  fireEvent.pointerDown(button);
  expect(hover(button)).toBe(false);
  expect(hover(document.body)).toBe(false);
  expect(hover(button)).toBe(true);
});
