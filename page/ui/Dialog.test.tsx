import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Dialog, MovableDialog } from "./Dialog";
import { keepDialogInside, keepDialogOnScreen, keepDialogPlaces } from "./dialog-position";
import { TextField } from "./TextField";

afterEach(cleanup);

const box = { offsetLeft: 300, offsetTop: 200, offsetWidth: 400, offsetHeight: 300 };

it.each([
  ["completely visible at the right", keepDialogInside, { x: 900, y: 0 }, { x: 292, y: 0 }],
  ["completely visible at the top left", keepDialogInside, { x: -900, y: -900 }, { x: -292, y: -192 }],
  ["partly visible at the bottom right", keepDialogOnScreen, { x: 900, y: 900 }, { x: 620, y: 420 }],
  ["partly visible at the top left", keepDialogOnScreen, { x: -900, y: -900 }, { x: -620, y: -200 }],
])("a dragged dialog stays %s", (_, keep, offset, kept) => expect(keep(offset, 1000, 700, box)).toEqual(kept));

let stored: unknown;
keepDialogPlaces({
  read: () => stored,
  write: (places) => {
    stored = places;
  },
});
const show = (open = true) => (
  <MovableDialog open={open} onClose={() => {}} title="Design" closeLabel="Close" positionId="chart">
    text
  </MovableDialog>
);
const drag = (target: Element, x: number, y: number) => {
  fireEvent.pointerDown(target, { button: 0, clientX: 10, clientY: 10 });
  fireEvent.pointerMove(target, { clientX: 10 + x, clientY: 10 + y });
  fireEvent.pointerUp(target);
};

beforeEach(() => {
  stored = { other: { x: 1, y: 2 } };
});

it("a dialog opens where the user has dragged it, and a double click moves it back to the middle", () => {
  const { rerender } = render(show());
  const titleBar = () => screen.getByText("Design");
  drag(screen.getByRole("button", { name: "Close" }), 50, 50);
  expect(screen.getByRole("dialog").style.translate).toBe("0px 0px");

  drag(titleBar(), 100, 40);
  expect(stored).toEqual({ other: { x: 1, y: 2 }, chart: { x: 100, y: 40 } });
  rerender(show(false));
  rerender(show());
  expect(screen.getByRole("dialog").style.translate).toBe("100px 40px");

  fireEvent.doubleClick(titleBar());
  expect(screen.getByRole("dialog").style.translate).toBe("0px 0px");
  expect(stored).toEqual({ other: { x: 1, y: 2 } });
});

it("closing a dialog ends its drag", () => {
  const { rerender } = render(show());
  fireEvent.pointerDown(screen.getByText("Design"), { button: 0, clientX: 10, clientY: 10 });
  rerender(show(false));
  rerender(show());
  fireEvent.pointerMove(screen.getByText("Design"), { clientX: 90, clientY: 10 });
  expect(screen.getByRole("dialog").style.translate).toBe("0px 0px");
});

it.each([undefined, [[]], null, { chart: { x: "far" } }])("a dialog opens in the middle if %j is stored", (places) => {
  stored = places;
  render(show());
  expect(screen.getByRole("dialog").style.translate).toBe("0px 0px");
});

it("a dialog stays open if one of its fields handles the Escape key", () => {
  const onClose = vi.fn();
  render(
    <Dialog open onClose={onClose} title="Layouts" closeLabel="Close">
      <input aria-label="new name" data-takes-escape />
      <input aria-label="other" />
    </Dialog>,
  );
  fireEvent.keyDown(screen.getByLabelText("new name"), { key: "Escape" });
  expect(onClose).not.toHaveBeenCalled();
  fireEvent.keyDown(screen.getByLabelText("other"), { key: "Escape" });
  expect(onClose).toHaveBeenCalledOnce();
});

it("typing replaces the text of the field that has the focus when the dialog opens, such as the last search", () => {
  render(
    <Dialog open onClose={() => {}} title="Indicators" closeLabel="Close">
      <TextField label="Search" value="vwap" onChange={() => {}} autoFocus />
    </Dialog>,
  );
  const search = screen.getByLabelText<HTMLInputElement>("Search");
  expect(document.activeElement).toBe(search);
  expect([search.selectionStart, search.selectionEnd]).toEqual([0, 4]);
});

it("a closed dialog gives the focus back to the element that had the focus before", async () => {
  const page = (open: boolean) => (
    <>
      <button type="button">Symbols</button>
      <Dialog open={open} onClose={() => {}} title="Design" closeLabel="Close">
        <input aria-label="field" autoFocus />
      </Dialog>
    </>
  );
  const { rerender } = render(page(false));
  screen.getByText("Symbols").focus();
  rerender(page(true));
  expect(document.activeElement).toBe(screen.getByLabelText("field"));
  rerender(page(false));
  await vi.waitFor(() => expect(document.activeElement).toBe(screen.getByText("Symbols")));
});

it("the focus also returns if a second dialog has replaced the first one", async () => {
  const page = (title: string) => (
    <>
      <button type="button">Close all</button>
      {title && (
        <Dialog key={title} open onClose={() => {}} title={title} closeLabel="Close">
          text
        </Dialog>
      )}
    </>
  );
  const { rerender } = render(page(""));
  screen.getByText("Close all").focus();
  for (const title of ["Loading", "Question", ""]) {
    rerender(page(title));
    // Radix returns the focus in a separate task, so wait for that task.
    await new Promise((resolve) => setTimeout(resolve));
  }
  await vi.waitFor(() => expect(document.activeElement).toBe(screen.getByText("Close all")));
});
