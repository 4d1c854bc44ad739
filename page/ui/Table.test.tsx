import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, it, vi } from "vitest";
import { FittingTable } from "./FittingTable";
import { Table } from "./Table";
import { type Column, sortRows } from "./table-columns";

afterEach(cleanup);

interface Deal {
  id: string;
  symbol: string;
  profit: number | null;
}

const deals: Deal[] = [
  { id: "1", symbol: "EURUSD", profit: 5 },
  { id: "2", symbol: "BTCUSD", profit: null },
  { id: "3", symbol: "XAUUSD", profit: 12 },
];
const cell = vi.fn((deal: Deal) => deal.symbol);
const columns: Column<Deal>[] = [
  { id: "symbol", header: "Symbol", cell, sortBy: (deal) => deal.symbol },
  { id: "profit", header: "Profit", align: "right", cell: (deal) => deal.profit, sortBy: (deal) => deal.profit },
];
const symbols = () =>
  screen
    .getAllByRole("row")
    .slice(1)
    .map((row) => row.firstChild?.textContent);

it("clicks on a header sort the rows down, up and back, with empty values at the end", () => {
  render(<Table label="Deals" columns={columns} rows={deals} rowKey={(deal) => deal.id} />);
  const click = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
  click("Profit");
  expect(symbols()).toEqual(["XAUUSD", "EURUSD", "BTCUSD"]);
  click("Profit");
  expect(symbols()).toEqual(["EURUSD", "XAUUSD", "BTCUSD"]);
  click("Profit");
  expect(symbols()).toEqual(["EURUSD", "BTCUSD", "XAUUSD"]);
  click("Symbol");
  expect(symbols()).toEqual(["BTCUSD", "EURUSD", "XAUUSD"]);
});

it("names that end with numbers are sorted by these numbers", () => {
  const rows = ["SH10", "SH9", "SH100"].map((symbol) => ({ id: symbol, symbol, profit: 0 }));
  const sorted = sortRows(rows, columns, { column: "symbol", descending: false });
  expect(sorted.map(({ symbol }) => symbol)).toEqual(["SH9", "SH10", "SH100"]);
});

it("a table can be used by keyboard, and renders only the row that has changed", () => {
  const onActivate = vi.fn();
  const table = (rows: Deal[]) => (
    <Table label="Deals" columns={columns} rows={rows} rowKey={(deal) => deal.id} onActivate={onActivate} />
  );
  const { rerender } = render(table(deals));
  for (const key of ["ArrowDown", "ArrowDown", "Enter"]) fireEvent.keyDown(screen.getByRole("grid"), { key });
  expect(onActivate).toHaveBeenCalledWith(deals[1]);

  cell.mockClear();
  const changed = { id: "3", symbol: "XAGUSD", profit: 1 };
  rerender(table([...deals.slice(0, 2), changed]));
  expect(cell.mock.calls).toEqual([[changed]]);
});

it("a double click on a button inside a row doesn't activate the row", () => {
  const onActivate = vi.fn();
  const close: Column<Deal> = { id: "close", header: "", cell: () => <button type="button">Close</button> };
  render(<Table label="Deals" columns={[close]} rows={deals} rowKey={(deal) => deal.id} onActivate={onActivate} />);
  const [button] = screen.getAllByRole("button", { name: "Close" });
  fireEvent.doubleClick(button as Element);
  expect(onActivate).not.toHaveBeenCalled();
  fireEvent.doubleClick(button?.closest("tr") as Element);
  expect(onActivate).toHaveBeenCalledWith(deals[0]);
});

it("a right click on a row opens its menu, and the keyboard opens the menu of the selected row", async () => {
  const rowMenu = (deal: Deal) => [{ label: `Close ${deal.symbol}` }];
  render(<Table label="Deals" columns={columns} rows={deals} rowKey={(deal) => deal.id} rowMenu={rowMenu} />);
  const grid = screen.getByRole("grid");
  const menu = () => screen.queryByRole("menuitem")?.textContent;
  fireEvent.keyDown(grid, { key: "ArrowDown" });
  fireEvent.contextMenu(screen.getByText("Profit"), { button: 2 });
  expect(menu()).toBeUndefined();
  fireEvent.contextMenu(grid);
  expect(menu()).toBe("Close EURUSD");
  fireEvent.keyDown(screen.getByRole("menu"), { key: "Escape" });
  fireEvent.contextMenu(screen.getByText("XAUUSD"), { button: 2 });
  expect(menu()).toBe("Close XAUUSD");
});

it("a table never shows more columns than fit into its width, not even at first", () => {
  vi.spyOn(HTMLElement.prototype, "clientWidth", "get").mockReturnValue(120);
  render(
    <FittingTable label="Deals" columns={columns} hiddenFirst={["profit"]} rows={deals} rowKey={({ id }) => id} />,
  );
  expect(screen.getAllByRole("columnheader").map(({ textContent }) => textContent)).toEqual(["Symbol"]);
});

it("a long table that was scrolled shows the rows at its new position", () => {
  document.head.insertAdjacentHTML("beforeend", "<style>.scrolls { overflow-y: auto }</style>");
  vi.spyOn(HTMLElement.prototype, "clientHeight", "get").mockReturnValue(240);
  const many = Array.from({ length: 200 }, (_, at) => ({ id: `${at}`, symbol: `S${at}`, profit: at }));
  render(<Table label="Deals" className="scrolls" columns={columns} rows={many} rowKey={(deal) => deal.id} />);
  const scroller = screen.getByRole("grid").parentElement as HTMLElement;
  expect(symbols()).toContain("S5");
  scroller.scrollTop = 100 * 24;
  fireEvent.scroll(scroller);
  expect(symbols()).toContain("S105");
});

it("a table that was scrolled starts at the top after a new search", () => {
  const table = (search: string) => (
    <Table label="Deals" columns={columns} rows={deals} rowKey={(deal) => deal.id} search={search} />
  );
  const { rerender } = render(table(""));
  const scroller = screen.getByRole("grid").parentElement as HTMLElement;
  scroller.scrollTop = 50;
  rerender(table(""));
  expect(scroller.scrollTop).toBe(50);
  rerender(table("USD"));
  expect(scroller.scrollTop).toBe(0);
});

it("Page Down moves the cursor by one page, however high the rows are", () => {
  document.head.insertAdjacentHTML("beforeend", "<style>.scrolls { overflow-y: auto }</style>");
  vi.spyOn(HTMLElement.prototype, "clientHeight", "get").mockReturnValue(500);
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 300, 100));
  const many = Array.from({ length: 50 }, (_, at) => ({ id: `${at}`, symbol: `S${at}`, profit: at }));
  const onMove = vi.fn();
  const table = { label: "Deals", className: "scrolls", columns, rows: many, rowKey: (deal: Deal) => deal.id };
  render(<Table {...table} onMove={onMove} />);
  for (const key of ["Home", "PageDown"]) fireEvent.keyDown(screen.getByRole("grid"), { key });
  expect(onMove).toHaveBeenLastCalledWith(many[3]);
});

it("a long table reserves space for rows as high as the visible ones, so that the scroll bar leads to the end", () => {
  document.head.insertAdjacentHTML("beforeend", "<style>.scrolls { overflow-y: auto }</style>");
  vi.spyOn(HTMLElement.prototype, "clientHeight", "get").mockReturnValue(240);
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 300, 120));
  const many = Array.from({ length: 200 }, (_, at) => ({ id: `${at}`, symbol: `S${at}`, profit: at }));
  render(<Table label="Deals" className="scrolls" columns={columns} rows={many} rowKey={(deal) => deal.id} />);
  const below = Number.parseFloat(document.querySelector("tbody")?.style.paddingBottom ?? "");
  expect(below).toBe((200 - symbols().length) * 120);
});

it("in a long table, the row that the cursor moves up to isn't hidden behind a heading", () => {
  document.head.insertAdjacentHTML("beforeend", "<style>.scrolls { overflow-y: auto }</style>");
  vi.spyOn(HTMLElement.prototype, "clientHeight", "get").mockReturnValue(240);
  vi.spyOn(HTMLElement.prototype, "scrollHeight", "get").mockReturnValue(201 * 24);
  const many = Array.from({ length: 200 }, (_, at) => ({ id: `${at}`, symbol: `S${at}`, profit: at }));
  const table = { label: "Deals", className: "scrolls", columns, rows: many, rowKey: (deal: Deal) => deal.id };
  render(<Table {...table} selected="100" />);
  const grid = screen.getByRole("grid");
  const scroller = grid.parentElement as HTMLElement;
  scroller.scrollTop = 100 * 24;
  fireEvent.scroll(scroller);
  fireEvent.keyDown(grid, { key: "ArrowUp" });
  expect(scroller.scrollTop).toBe(98 * 24);
});

it("a kept row stays rendered when the table gets long, and while a long table is hidden behind a tab", () => {
  const observers: ((entries: []) => void)[] = [];
  class Observer extends ResizeObserver {
    constructor(report: () => void) {
      super(report);
      observers.push(report);
    }
  }
  vi.stubGlobal("ResizeObserver", Observer);
  document.head.insertAdjacentHTML("beforeend", "<style>.scrolls { overflow-y: auto }</style>");
  const height = vi.spyOn(HTMLElement.prototype, "clientHeight", "get").mockReturnValue(240);
  const many = Array.from({ length: 200 }, (_, at) => ({ id: `${at}`, symbol: `S${at}`, profit: at }));
  const table = { label: "Deals", className: "scrolls", columns, rowKey: (deal: Deal) => deal.id };
  const isKept = ({ id }: Deal) => id === "30";
  const { rerender } = render(<Table {...table} rows={many.slice(0, 60)} isKept={isKept} />);
  const kept = screen.getByText("S30");
  rerender(<Table {...table} rows={many} isKept={isKept} />);
  expect(kept.isConnected).toBe(true);
  height.mockReturnValue(0);
  act(() => {
    for (const report of observers) report([]);
  });
  expect(kept.isConnected).toBe(true);
});
