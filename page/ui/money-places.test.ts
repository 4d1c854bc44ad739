import { afterEach, expect, it, vi } from "vitest";
import { MoneyPlaces } from "./money-places";

afterEach(() => void vi.useRealTimers());

it("a press that a busy page handles late is compared with the button that was there before the press", () => {
  vi.useFakeTimers();
  const addButton = () => {
    const button = document.body.appendChild(document.createElement("button"));
    button.dataset.money = "";
    button.getBoundingClientRect = () => new DOMRect(0, 0, 100, 100);
    return button;
  };
  const places = new MoneyPlaces(300);
  const former = addButton();
  vi.advanceTimersByTime(750);
  former.getBoundingClientRect = () => new DOMRect(0, 100, 100, 100);
  const button = addButton();
  vi.advanceTimersByTime(250);
  expect(places.replacedBy(button, 50, 50, performance.now() - 350)).toBe(former);
});
