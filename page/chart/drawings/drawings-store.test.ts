import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { registeredCopies } from "../../state/storage/server-copies";
import { type Drawing, drawingVisibleInPanel, isValidDrawing } from "./drawing";
import { DrawingsStore, type NewDrawing } from "./drawings-store";
import { installDrawingUndoHotkeys, shownOnCharts } from "./undo-hotkeys";

const LINE: NewDrawing = {
  type: "horizontal",
  panelId: "chart-main",
  symbol: "XAUUSD",
  points: [{ time: 1_700_000_000, price: 2000 }],
  color: "#f4ba34",
};
const store = () => DrawingsStore.getState();
const add = (patch: Partial<NewDrawing> = {}) => store().addDrawing({ ...LINE, ...patch });
const widths = () => store().drawings.map((drawing) => drawing.width);

beforeEach(() => {
  vi.useFakeTimers();
  DrawingsStore.setState({ drawings: [], vergangenheit: [], zukunft: [], selectedId: null });
});
afterEach(() => vi.useRealTimers());

const point = { time: 1, price: 1 };
test.each<[string, unknown, boolean]>([
  ["a horizontal line", {}, true],
  ["a trendline with one point", { type: "trendline" }, false],
  ["a trendline", { type: "trendline", points: [point, point] }, true],
  ["a time that is a string", { points: [{ time: "1", price: 1 }] }, false],
  ["a price that is NaN", { points: [{ time: 1, price: Number.NaN }] }, false],
  ["an unknown type", { type: "toString" }, false],
  ["no id", { id: "" }, false],
])("only valid drawings are accepted: %s", (_, patch, valid) => {
  expect(isValidDrawing({ ...LINE, id: "dw-1-1", createdAt: 1, ...(patch as object) })).toBe(valid);
});

test("only complete drawings are loaded", () => {
  const good = { ...LINE, id: "dw-1-1", createdAt: 1 };
  for (const [version, drawings, expected] of [
    [2, [good, null, { ...good, points: [] }], [good]],
    [1, [good], [good]],
    [2, "gone", []],
  ] as const) {
    localStorage.setItem("brantel-drawings-v2", JSON.stringify({ state: { drawings }, version }));
    DrawingsStore.rehydrate();
    expect(store().drawings).toEqual(expected);
  }
});

test("optional fields with invalid values are removed", () => {
  const good = { ...LINE, id: "dw-1-1", createdAt: 1, opacity: 0.5, fibLevels: [0, 1] };
  const odd = { ...good, width: "thick", lineStyle: "wavy", fibLevels: "all", extendLeft: 1 };
  localStorage.setItem("brantel-drawings-v2", JSON.stringify({ state: { drawings: [good, odd] }, version: 2 }));
  DrawingsStore.rehydrate();
  const { fibLevels: _, ...rest } = good;
  expect(store().drawings).toEqual([good, rest]);
});

describe("undo", () => {
  test("restores up to a hundred steps, and clears the selection if that drawing is gone", () => {
    for (let count = 0; count < 101; count++) add();
    const last = store().selectedId;
    store().rueckgaengig();
    expect(store().selectedId).toBeNull();
    store().wiederholen();
    expect(store().drawings.at(-1)?.id).toBe(last);
    for (let count = 0; count < 150; count++) store().rueckgaengig();
    expect(store().drawings).toHaveLength(1);
  });

  test("restores everything that one command cleared in several charts, and has no step for a clearing without effect", async () => {
    const charts = ["chart-main", "chart-2", "chart-3"];
    for (const panelId of charts.slice(0, 2)) add({ panelId });
    const clear = () => {
      for (const panelId of charts) store().clear((drawing) => drawing.panelId === panelId);
    };
    clear();
    await Promise.resolve();
    clear();
    expect(store().drawings).toEqual([]);
    store().rueckgaengig();
    expect(store().drawings).toHaveLength(2);
    clear();
    store().rueckgaengig();
    expect(store().drawings).toHaveLength(2);
  });

  test.each([
    [100, 1],
    [800, 20],
  ])("twenty edits, one every %i ms, are %i undo steps", (gap, steps) => {
    const id = add();
    for (let width = 1; width <= 20; width++) {
      store().updateDrawing(id, { width });
      vi.advanceTimersByTime(gap);
    }
    for (let step = 1; step < steps; step++) store().rueckgaengig();
    expect(widths()).not.toEqual([undefined]);
    store().rueckgaengig();
    expect(widths()).toEqual([undefined]);
  });

  test("edits of two drawings are two steps, and a whole drag is one step", () => {
    const [a, b] = [add(), add()];
    store().updateDrawing(a, { width: 2 });
    store().updateDrawing(b, { width: 3 });
    store().merkeVerlauf();
    for (const width of [4, 5, 6]) store().updateDrawing(b, { width }, { verlauf: false });
    store().rueckgaengig();
    expect(widths()).toEqual([2, 3]);
    store().rueckgaengig();
    expect(widths()).toEqual([2, undefined]);
  });

  test("removing an unknown drawing adds no step, and redo still works", () => {
    const id = add();
    add();
    store().rueckgaengig();
    store().selectDrawing(id);
    store().removeDrawing("gone");
    expect(store()).toMatchObject({ selectedId: id, zukunft: [expect.anything()] });
    store().removeDrawing(id);
    expect(store()).toMatchObject({ selectedId: null, zukunft: [] });
  });

  test("never removes drawings that came from the server", () => {
    add();
    const copy = registeredCopies.find((entry) => entry.name === "__drawings");
    copy?.replace([{ ...LINE, id: "server", createdAt: 1 }]);
    store().rueckgaengig();
    expect(store().drawings.map((drawing) => drawing.id)).toEqual(["server"]);
  });

  test("works by keyboard, but not in a text field or a dialog", () => {
    installDrawingUndoHotkeys();
    installDrawingUndoHotkeys();
    shownOnCharts.add(() => true);
    add();
    add();
    const press = (target: EventTarget, key: string, more: KeyboardEventInit = {}) =>
      target.dispatchEvent(new KeyboardEvent("keydown", { key, ctrlKey: true, bubbles: true, ...more }));
    const field = document.body.appendChild(document.createElement("input"));
    press(field, "z");
    press(document.body, "z", { altKey: true });
    expect(store().drawings).toHaveLength(2);
    field.type = "range";
    press(field, "z");
    expect(store().drawings).toHaveLength(1);
    press(document.body, "Z", { shiftKey: true });
    expect(store().drawings).toHaveLength(2);
    const dialog = document.body.appendChild(document.createElement("div"));
    dialog.setAttribute("role", "dialog");
    press(dialog, "z");
    expect(store().drawings).toHaveLength(2);
    field.remove();
    dialog.remove();
  });
});

test("a new drawing is shared with its link group, unless its `sync` is false", () => {
  add();
  add({ sync: false });
  expect(store().drawings.map((drawing) => drawing.sync)).toEqual([true, false]);
});

test.each<[string, Partial<Drawing>, string, string, boolean]>([
  ["in its own panel", { sync: false }, "a", "XAUUSD", true],
  ["not on a chart of another symbol", {}, "a", "EURUSD", false],
  ["in a panel of the same group", {}, "b", "XAUUSD", true],
  ["not in the same group if it isn't shared", { sync: false }, "b", "XAUUSD", false],
  ["not in another group", {}, "c", "XAUUSD", false],
  ["not in another panel if both have no group", { panelId: "x" }, "y", "XAUUSD", false],
])("where a drawing is visible: %s", (_, patch, panelId, symbol, visible) => {
  const drawing = { panelId: "a", symbol: "XAUUSD", sync: true, ...patch };
  expect(drawingVisibleInPanel(drawing, panelId, symbol, { a: "blue", b: "blue", c: "red" })).toBe(visible);
});
