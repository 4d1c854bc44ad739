import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Dialog, MovableDialog } from "./Dialog";
import { keepDialogInside, keepDialogOnScreen, keepDialogPlaces } from "./dialog-position";

afterEach(cleanup);

const box = { offsetLeft: 300, offsetTop: 200, offsetWidth: 400, offsetHeight: 300 };

it.each([
  ["inside, far right", keepDialogInside, { x: 900, y: 0 }, { x: 292, y: 0 }],
  ["inside, far up left", keepDialogInside, { x: -900, y: -900 }, { x: -292, y: -192 }],
  ["reachable, far right", keepDialogOnScreen, { x: 900, y: 900 }, { x: 620, y: 420 }],
  ["reachable, far up left", keepDialogOnScreen, { x: -900, y: -900 }, { x: -620, y: -200 }],
])("keeps a dialog %s", (_, keep, offset, kept) => expect(keep(offset, 1000, 700, box)).toEqual(kept));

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

it("remembers where it was dragged, and forgets it on a double click", () => {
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

it("lets go when it is closed while it is dragged", () => {
  const { rerender } = render(show());
  fireEvent.pointerDown(screen.getByText("Design"), { button: 0, clientX: 10, clientY: 10 });
  rerender(show(false));
  rerender(show());
  fireEvent.pointerMove(screen.getByText("Design"), { clientX: 90, clientY: 10 });
  expect(screen.getByRole("dialog").style.translate).toBe("0px 0px");
});

it.each([undefined, [], null, { chart: { x: "far" } }])("opens in the middle with %j stored", (places) => {
  stored = places;
  render(show());
  expect(screen.getByRole("dialog").style.translate).toBe("0px 0px");
});

it("stays when a field in it takes Escape for itself", () => {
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

it("gives the focus back to what had it when it opened", async () => {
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

it("gives it back over a dialog that another one followed", async () => {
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
    // The kit gives the focus back in a task of its own.
    await new Promise((resolve) => setTimeout(resolve));
  }
  await vi.waitFor(() => expect(document.activeElement).toBe(screen.getByText("Close all")));
});
