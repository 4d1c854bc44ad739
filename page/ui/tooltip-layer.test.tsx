import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { sayAt } from "./tooltip-layer";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it("a tooltip appears after a moment, and never for an element that is gone", () => {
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

it("a pressed button has no tooltip until the pointer returns, because the tooltip could cover the outcome", () => {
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

it("a tooltip appears when a key moves the focus, but not when a closing menu returns the focus", () => {
  render(
    <button type="button" data-tooltip="The account">
      Account
    </button>,
  );
  const button = screen.getByRole("button");
  vi.spyOn(button, "matches").mockReturnValue(true);
  const focused = (before: () => void) => {
    fireEvent.focusOut(button);
    before();
    fireEvent.focusIn(button);
    vi.runAllTimers();
    return screen.queryByRole("tooltip") !== null;
  };
  expect(focused(() => fireEvent.keyDown(document.body, { key: "Tab" }))).toBe(true);
  expect(focused(() => fireEvent.pointerDown(document.body))).toBe(false);
  expect(focused(() => fireEvent.keyDown(document.body, { key: "Enter" }))).toBe(false);
});

it("a message about a press stays at its button while the list scrolls, until the pointer leaves", () => {
  render(<button type="button">Close</button>);
  const button = screen.getByRole("button");
  sayAt(button, "Another button was here before");
  fireEvent.scroll(document.body);
  fireEvent.pointerOver(button);
  expect(screen.getByRole("tooltip").textContent).toBe("Another button was here before");
  fireEvent.pointerOver(document.body);
  expect(screen.queryByRole("tooltip")).toBeNull();
});
