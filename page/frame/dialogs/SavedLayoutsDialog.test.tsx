import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { publishLayout } from "../workspace/live-layout";
import { SavedLayoutsStore, symbolSnapshot } from "../workspace/saved-layouts-store";
import { SavedLayoutsDialog } from "./SavedLayoutsDialog";

afterEach(cleanup);

test("a layout that was just saved is in view, even at the end of a long list", () => {
  const scrolledTo: (string | null)[] = [];
  vi.spyOn(HTMLElement.prototype, "scrollIntoView").mockImplementation(function (this: HTMLElement) {
    scrolledTo.push(this.textContent);
  });
  const { save } = SavedLayoutsStore.getState();
  const layout = { dockModel: {}, includesSymbols: false, symbolSnapshot: symbolSnapshot(false) };
  for (let number = 1; number <= 30; number++) save({ ...layout, name: `Layout ${number}` });
  publishLayout({ mode: "dock", read: () => ({}) });
  render(<SavedLayoutsDialog open onClose={() => {}} />);
  const name = screen.getByRole("textbox");
  fireEvent.change(name, { target: { value: "News days" } });
  fireEvent.keyDown(name, { key: "Enter" });
  expect(scrolledTo).toEqual([expect.stringContaining("News days")]);
});
