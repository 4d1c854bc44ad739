import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import type { PriceLine } from "../../chart/price-line";
import { t } from "../../texts";
import { guardPresses } from "../../ui";
import { WaitingLevels } from "./WaitingLevels";

afterEach(cleanup);

test("a second press deletes a stop, and doesn't delete the next stop that moves to the same place", () => {
  guardPresses(() => "");
  const deleted: string[] = [];
  const stop = (id: string): PriceLine => ({
    id,
    price: 1,
    kind: "sl",
    source: "position",
    draggable: false,
    onRemove: () => deleted.push(id),
    confirmRemove: true,
  });
  const { rerender } = render(<WaitingLevels levels={["first", "second"].map(stop)} />);
  const pressFirst = (detail = 1) => fireEvent.click(screen.getAllByRole("button")[0] as HTMLElement, { detail });
  pressFirst();
  pressFirst(2);
  expect(deleted).toEqual([]);
  screen.getByRole("button", { name: t("chart.deleteConfirm") });
  // The user keeps pressing: the second click was refused, and the third one answers the question.
  pressFirst(3);
  expect(deleted).toEqual(["first"]);
  rerender(<WaitingLevels levels={[stop("second")]} />);
  pressFirst();
  expect(deleted).toEqual(["first"]);
});

test("a stop isn't moved to a price that lacks a digit, and a stop that is at such a price can be moved back", () => {
  const moved: [string, number][] = [];
  const levels = (["sl", "close", "buy"] as const).map(
    (kind): PriceLine => ({
      ...{ id: kind, price: 10_162, kind, source: "plan", draggable: true },
      onDragEnd: (price) => moved.push([kind, price]),
    }),
  );
  render(<WaitingLevels levels={levels} market={103_697} />);
  for (const value of ["10200", "101620"])
    for (const field of screen.getAllByRole("textbox")) {
      fireEvent.change(field, { target: { value } });
      fireEvent.keyDown(field, { key: "Enter" });
    }
  expect(moved).toEqual([
    ["buy", 10_200],
    ["sl", 101_620],
    ["close", 101_620],
    ["buy", 101_620],
  ]);
});

test("a typed price that isn't sent is reported, until it is taken back or the stop is gone", () => {
  const reported: boolean[] = [];
  const deleted: string[] = [];
  const change = { draggable: true, onDragEnd: () => {}, onRemove: () => deleted.push("a") };
  const stop: PriceLine = { id: "a", price: 100, kind: "sl", source: "position", ...change };
  const levels = (all: PriceLine[]) => <WaitingLevels levels={all} onTyping={(isTyping) => reported.push(isTyping)} />;
  const { rerender, unmount } = render(levels([stop]));
  const type = (value: string) => fireEvent.change(screen.getByRole("textbox"), { target: { value } });
  const isTyping = () => reported.at(-1);
  type("101");
  expect(isTyping()).toBe(true);
  type("100");
  expect(isTyping()).toBe(false);
  type("101");
  // The first press on the × only takes the typed price back.
  fireEvent.click(screen.getByRole("button", { name: new RegExp(t("menu.editUndo")) }));
  expect([isTyping(), deleted]).toEqual([false, []]);
  fireEvent.click(screen.getByRole("button", { name: new RegExp(t("common.delete")) }));
  expect(deleted).toEqual(["a"]);
  type("101");
  rerender(levels([]));
  expect(isTyping()).toBe(false);
  rerender(levels([stop]));
  unmount();
  expect(isTyping()).toBe(false);
});
