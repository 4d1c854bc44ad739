import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { ChartNoticeContext } from "../../../controls/chart-notice-context";
import { AccountClockStore } from "../../../state/accounts/account-clock";
import { SettingsStore } from "../../../state/settings-store";
import { ChartToolsStore } from "../../../state/workspace/chart-tools-store";
import { SymbolGroupStore } from "../../../state/workspace/symbol-groups-store";
import type { ChartOverlayProps } from "../../contract";
import type { Drawing, DrawingType } from "../drawing";
import { DrawingsStore } from "../drawings-store";
import { chartOf } from "../test-chart";
import { DrawingLayer } from "./DrawingLayer";

const TIMES = Array.from({ length: 60 }, (_, at) => at * 60);
const store = () => DrawingsStore.getState();
const tool = () => ChartToolsStore.getState().drawingTool;
const take = (drawingTool: DrawingType) => act(() => ChartToolsStore.getState().setDrawingTool(drawingTool));

/** Creates a chart of an account whose clock is this many seconds ahead of UTC. */
function panel(panelId: string, ahead = 0): ChartOverlayProps {
  const times = TIMES.map((time) => time + ahead);
  const { chart, series } = chartOf(times);
  AccountClockStore.setState((state) => ({ ahead: { ...state.ahead, [panelId]: ahead } }));
  return {
    timeframe: "M1",
    dataSource: "broker",
    brokerBinding: { connectionId: panelId },
    panelId,
    symbol: "XAUUSD",
    group: "blue",
    chartVersion: 1,
    barsTick: 1,
    chartRef: { current: chart },
    seriesRef: { current: series },
    containerRef: { current: document.body.appendChild(document.createElement("div")) },
    barsRef: { current: times.map((time) => ({ time, open: 850, high: 850, low: 850, close: 850 })) },
    hasCandles: true,
    onFrame: () => () => {},
  } as unknown as ChartOverlayProps;
}

let charts: ChartOverlayProps[];
const board = () => document.querySelector("[data-drawing-tool]");
const pointer = (on: Element | null, type: string, x: number, y: number, more: PointerEventInit = {}) => {
  const held = { pointerId: 1, buttons: type === "pointerup" ? 0 : 1 };
  return on && fireEvent(on, new PointerEvent(type, { clientX: x, clientY: y, bubbles: true, ...held, ...more }));
};
const click = (on: Element | null, x: number, y: number, more?: PointerEventInit) => {
  pointer(on, "pointerdown", x, y, more);
  pointer(on, "pointerup", x, y, more);
};
const press = (key: string, on: Element = document.body) => fireEvent.keyDown(on, { key });

beforeEach(() => {
  cleanup();
  DrawingsStore.setState({ drawings: [], vergangenheit: [], zukunft: [], selectedId: null, allLocked: false });
  ChartToolsStore.setState({ drawingTool: "none", zeichenModusBehalten: false });
  SettingsStore.getState().setMagnetModus("aus");
  charts = [panel("a"), panel("b")];
  render(charts.map((chart) => <DrawingLayer key={chart.panelId} {...chart} />));
});

test("two clicks draw a line, but a second click at the same place has no effect", () => {
  take("trendline");
  click(board(), 105, 100);
  click(board(), 107, 101);
  expect(store().drawings).toEqual([]);
  pointer(board(), "pointermove", 150, 150);
  click(board(), 205, 200);
  expect(store().drawings).toMatchObject([
    {
      panelId: "a",
      points: [
        { time: 600, price: 900 },
        { time: 1200, price: 800 },
      ],
    },
  ]);
  expect(tool()).toBe("none");
});

test("each Escape cancels only one thing, however many charts are open", () => {
  line();
  take("trendline");
  click(board(), 105, 100);
  press("Escape");
  expect(tool()).toBe("trendline");
  click(board(), 205, 200);
  expect(store().drawings).toHaveLength(1);
  press("Escape");
  press("Escape");
  expect([tool(), store().selectedId]).toEqual(["none", "level"]);
  press("Escape");
  expect(store().selectedId).toBeNull();
});

const LEVEL = {
  id: "level",
  type: "horizontal",
  panelId: "a",
  symbol: "XAUUSD",
  color: "#ffffff",
  createdAt: 1,
} as const;
/** Adds a horizontal line, 100 px below the top of the chart, and selects it. */
const line = (more: Partial<Drawing> = {}) =>
  act(() =>
    DrawingsStore.setState({
      drawings: [{ ...LEVEL, points: [{ time: 600, price: 900 }], ...more }],
      selectedId: "level",
    }),
  );
const prices = () => store().drawings.map(({ points }) => points[0]?.price);
const container = () => charts[0]?.containerRef.current ?? null;

test.each([{ key: "Escape" }, { key: "z", ctrlKey: true }])(
  "$key cancels the current drag or drawing, and nothing else",
  (key) => {
    line();
    const other = () => act(() => void store().addDrawing({ ...LEVEL, points: [{ time: 600, price: 700 }] }));
    other();
    other();
    act(() => store().rueckgaengig());
    const before = store();
    pointer(container(), "pointerdown", 300, 100);
    pointer(container(), "pointermove", 300, 150);
    fireEvent.keyDown(document.body, key);
    pointer(container(), "pointerup", 300, 150);
    expect(prices()).toEqual([900, 700]);
    act(() => store().wiederholen());
    expect(prices()).toEqual([900, 700, 700]);
    act(() => store().rueckgaengig());
    expect(store().vergangenheit).toEqual(before.vergangenheit);

    take("trendline");
    click(board(), 105, 100);
    fireEvent.keyDown(document.body, key);
    expect(prices()).toEqual([900, 700]);
    click(board(), 205, 200);
    expect(prices()).toEqual([900, 700]);
  },
);

test("an active tool hides the buttons of the selected drawing, unless the tool stays active after each drawing", () => {
  const bars = () => screen.queryAllByRole("toolbar").length;
  line();
  expect(bars()).toBe(1);
  take("trendline");
  expect(bars()).toBe(0);
  act(() => ChartToolsStore.setState({ zeichenModusBehalten: true }));
  expect(bars()).toBe(1);
  const isInTheWay = () => document.querySelector("[data-half-made] ~ [role=toolbar]") === null;
  click(board(), 105, 100);
  expect(isInTheWay()).toBe(false);
  click(board(), 205, 200);
  expect(isInTheWay()).toBe(true);
});

test("a drawing that is no longer shared stays in the chart where the user changed that", () => {
  act(() => SymbolGroupStore.setState({ panelGroups: { a: "blue", b: "blue" } }));
  line({ panelId: "b", sync: true });
  const buttons = () => screen.getAllByRole("button", { name: /Farbgruppe teilen/ });
  expect(buttons()).toHaveLength(2);
  fireEvent.click(buttons()[0] as Element);
  expect(buttons()).toHaveLength(1);
  expect(store().drawings).toMatchObject([{ panelId: "a", sync: false }]);
});

test("a press only selects a drawing, and a drag is one undo step, which Escape cancels", () => {
  line();
  act(() => store().selectDrawing(null));
  click(container(), 300, 102);
  click(container(), 300, 102, { ctrlKey: true });
  expect(store()).toMatchObject({ selectedId: "level", vergangenheit: [], drawings: [{}] });

  pointer(container(), "pointerdown", 300, 100);
  for (const y of [120, 140, 160]) pointer(container(), "pointermove", 300, y);
  expect(prices()).toEqual([840]);
  press("Escape");
  pointer(container(), "pointermove", 300, 200);
  expect(prices()).toEqual([900]);

  pointer(container(), "pointerdown", 300, 100);
  for (const y of [120, 140]) pointer(container(), "pointermove", 300, y);
  // No event has reported the release of the button, but this move comes without a pressed button.
  pointer(container(), "pointermove", 300, 180, { buttons: 0 });
  expect(prices()).toEqual([860]);
  act(() => store().rueckgaengig());
  expect(prices()).toEqual([900]);
});

test.each<[string, Partial<Drawing>, boolean]>([
  ["it is locked", { locked: true }, false],
  ["all are locked", {}, true],
])("a drawing can't be moved when %s, but can be copied, and the copy isn't locked", (_, more, allLocked) => {
  line(more);
  act(() => DrawingsStore.setState({ allLocked }));
  const drag = (keys?: PointerEventInit) => {
    pointer(container(), "pointerdown", 300, 100, keys);
    pointer(container(), "pointermove", 300, 150, keys);
    pointer(container(), "pointerup", 300, 150, keys);
  };
  drag();
  expect(prices()).toEqual([900]);
  drag({ ctrlKey: true });
  expect(prices()).toEqual([900, 850]);
  expect(store().drawings[1]?.locked).toBe(false);
  act(() => store().rueckgaengig());
  expect(prices()).toEqual([900]);
});

test("a handle of the selected drawing can be dragged even if another drawing covers it", () => {
  const corners = [
    { time: 600, price: 900 },
    { time: 1200, price: 800 },
  ];
  const box = { ...LEVEL, type: "rectangle", points: corners } as const;
  const cover = {
    ...box,
    id: "cover",
    points: corners.map(({ time }, at) => ({ time: time * at, price: 990 - 300 * at })),
  };
  act(() => DrawingsStore.setState({ drawings: [box, cover], selectedId: "level" }));
  pointer(container(), "pointerdown", 106, 101);
  pointer(container(), "pointerup", 106, 101);
  expect(store().selectedId).toBe("level");
  click(container(), 150, 150);
  expect(store().selectedId).toBe("cover");
});

test("a dragged drawing stays under the pointer while new prices move the scale", () => {
  const points = [
    { time: 600, price: 900 },
    { time: 1200, price: 840 },
  ];
  act(() => DrawingsStore.setState({ drawings: [{ ...LEVEL, type: "trendline", points }] }));
  pointer(container(), "pointerdown", 155, 130);
  pointer(container(), "pointermove", 155, 140);
  expect(prices()).toEqual([890]);
  Object.assign(charts[0]?.seriesRef.current ?? {}, {
    priceToCoordinate: (price: number) => 1030 - price,
    coordinateToPrice: (y: number) => 1030 - y,
  });
  pointer(container(), "pointermove", 155, 141);
  expect(prices()).toEqual([919]);
});

test.each([0, 7200])(
  "a line has the same candles on accounts with different clocks (drawn %i s ahead of UTC)",
  (ahead) => {
    cleanup();
    SettingsStore.getState().setMagnetModus("stark");
    charts = [panel("a", ahead), panel("b", 7200 - ahead)];
    act(() => SymbolGroupStore.setState({ panelGroups: { a: "blue", b: "blue" } }));
    render(charts.map((chart) => <DrawingLayer key={chart.panelId} {...chart} />));
    take("trendline");
    // `board()` returns the first board, which covers the first chart.
    click(board(), 105, 120);
    click(board(), 205, 170);
    const points = [10, 20].map((at) => ({ time: TIMES[at], price: 850 }));
    expect(store().drawings).toMatchObject([{ panelId: "a", points }]);

    // On the chart of the other account, drag the end of the line from the same candle to the next one.
    const other = charts[1]?.containerRef.current ?? null;
    pointer(other, "pointerdown", 205, 150);
    pointer(other, "pointermove", 215, 150);
    pointer(other, "pointerup", 215, 150);
    expect(store().drawings[0]?.points.map(({ time }) => time)).toEqual([TIMES[10], TIMES[21]]);
  },
);

test("drawing isn't possible until the account's clock is known, or until the chart uses a guess and says so", () => {
  vi.useFakeTimers();
  cleanup();
  const chartWith = (more?: Partial<ChartOverlayProps>) => (
    <ChartNoticeContext.Provider value={document.body}>
      <DrawingLayer {...(charts[0] as ChartOverlayProps)} {...more} />
    </ChartNoticeContext.Provider>
  );
  const { rerender } = render(chartWith());
  act(() => AccountClockStore.setState({ ahead: {} }));
  take("trendline");
  expect(board()).toBeNull();
  act(() => vi.advanceTimersByTime(5000));
  expect(board()).not.toBeNull();
  const notice = /Zeichnungen: Die Uhrzeit des Kontos fehlt/;
  screen.getByText(notice);
  rerender(chartWith({ hasCandles: false }));
  expect(screen.queryByText(notice)).toBeNull();
  vi.useRealTimers();
});

test("Delete removes the selected drawing, but not in a text field or a dialog", () => {
  line();
  const field = document.body.appendChild(document.createElement("input"));
  press("Delete", field);
  const dialog = document.body.appendChild(document.createElement("div"));
  dialog.setAttribute("role", "dialog");
  press("Delete", dialog);
  expect(store().drawings).toHaveLength(1);
  // A floating chart panel also has the role "dialog", but isn't modal.
  dialog.setAttribute("aria-modal", "false");
  press("Delete", dialog);
  expect(store().drawings).toEqual([]);
  field.remove();
  dialog.remove();
});
