import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ChartOverlayProps } from "../../chart/contract";
import { SUPPORTED_LANGUAGES, setLanguage } from "../../texts";
import { guardPresses } from "../../ui";
import { IndicatorChips } from "../IndicatorChips";
import { IndicatorStore } from "../indicator-store";
import { findIndicators } from "./find-indicators";
import { IndicatorPickerDialog } from "./IndicatorPickerDialog";

const PANEL = "chart-main";
const onClose = vi.fn();

beforeEach(() => {
  IndicatorStore.getState().clearPanel(PANEL);
  onClose.mockClear();
  render(<IndicatorPickerDialog panelId={PANEL} open onClose={onClose} />);
});
afterEach(cleanup);

const press = (name: string, place = screen.getByRole("dialog")) =>
  fireEvent.click(within(place).getByRole("button", { name }));
const pressEscape = () => fireEvent.keyDown(document.activeElement ?? document.body, { key: "Escape" });
/** Returns the titles of all open dialogs, including those behind another dialog. */
const names = () => screen.getAllByRole("heading", { level: 2, hidden: true }).map(({ textContent }) => textContent);

test("the search finds indicators by name and description within the category", () => {
  const ids = (...search: Parameters<typeof findIndicators>) => findIndicators(...search).map(({ id }) => id);
  expect(ids("all", "RSI")).toEqual(expect.arrayContaining(["rsi", "mfi"]));
  expect(ids("volatility", "   ").sort()).toEqual(["atr", "bbw"]);
  expect(ids("volatility", "rsi")).toEqual([]);
  expect(ids("all", "sma ")).not.toContain("sma");
});

test("after a search, a list that was scrolled shows the first match", () => {
  const list = () => screen.getByRole("listitem", { name: "Simple Moving Average" }).parentElement as HTMLElement;
  list().scrollTop = 100;
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "average" } });
  expect(list().scrollTop).toBe(0);
});

test("a click into the search selects its text for the next search, and a second click places the cursor", () => {
  const field = screen.getByRole<HTMLInputElement>("textbox");
  fireEvent.change(field, { target: { value: "sma" } });
  field.setSelectionRange(3, 3);
  field.blur();
  expect(fireEvent.mouseDown(field)).toBe(false);
  expect(document.activeElement).toBe(field);
  expect([field.selectionStart, field.selectionEnd]).toEqual([0, 3]);
  expect(fireEvent.mouseDown(field)).toBe(true);
});

test("an indicator can be added twice, and all indicators can be removed", () => {
  const row = screen.getByRole("listitem", { name: "Simple Moving Average" });
  press("+ Hinzufuegen", row);
  press("+ Hinzufuegen", row);
  expect(row.textContent).toContain("2× aktiv");
  expect(screen.getAllByText(/^SMA \(20,close\)$/)).toHaveLength(2);
  press("Alle entfernen");
  expect(screen.getByText("Aktive Indikatoren · 0")).toBeDefined();
  expect(screen.getByText("Keine Indikatoren aktiv")).toBeDefined();
});

test.each([
  ["the dialog", "Entfernen", <IndicatorPickerDialog key="" panelId={PANEL} open onClose={onClose} />],
  ["the chart", "Indikator entfernen", <IndicatorChips key="" {...({ panelId: PANEL } as ChartOverlayProps)} />],
])("a double click in %s removes one indicator, not the next one too", (_, name, place) => {
  guardPresses(() => "");
  for (const defId of ["sma", "ema"]) IndicatorStore.getState().add(PANEL, defId);
  cleanup();
  render(place);
  for (const detail of [1, 2]) {
    const click = new MouseEvent("click", { detail, bubbles: true, cancelable: true });
    // Set the times of the clicks, because a busy machine may take too long between the two.
    Object.defineProperty(click, "timeStamp", { value: 100 * detail });
    fireEvent(screen.getAllByRole("button", { name })[0] as Element, click);
  }
  expect(IndicatorStore.getState().get(PANEL)).toMatchObject([{ defId: "ema" }]);
});

test("Escape closes only the topmost dialog, but an explanation together with its dialog", () => {
  IndicatorStore.getState().add(PANEL, "rsi");
  cleanup();
  render(<IndicatorPickerDialog panelId={PANEL} open onClose={onClose} />);
  press("Einstellungen");
  expect(names()).toEqual(["Indikatoren", "Relative Strength Index"]);
  pressEscape();
  expect(names()).toEqual(["Indikatoren"]);
  expect(onClose).not.toHaveBeenCalled();

  press("Erklärung: Average True Range");
  expect(screen.getByText("Was zeigt er?")).toBeDefined();
  expect(IndicatorStore.getState().get(PANEL)).toHaveLength(1);
  pressEscape();
  expect(onClose).toHaveBeenCalledOnce();
  expect(screen.queryByText("Was zeigt er?")).toBeNull();
});

test("all dialogs close while the user picks the start of a VWAP in the chart", () => {
  press("+ Hinzufuegen", screen.getByRole("listitem", { name: "Volume Weighted Average Price" }));
  press("Einstellungen");
  fireEvent.change(screen.getByLabelText("Ab wann"), { target: { value: "5" } });
  press("Im Chart setzen");
  expect(onClose).toHaveBeenCalledOnce();
  expect(names()).toEqual(["Indikatoren"]);
});

test("tooltips in the user's language explain the buttons whose labels are always German", async () => {
  press("+ Hinzufuegen", screen.getByRole("listitem", { name: "Volume Weighted Average Price" }));
  press("Einstellungen");
  fireEvent.change(screen.getByLabelText("Ab wann"), { target: { value: "5" } });
  for (const label of ["Alle entfernen", "Entfernen", "Abbrechen", "Uebernehmen", "Im Chart setzen"]) {
    const tooltips = new Set<string | undefined>();
    for (const language of SUPPORTED_LANGUAGES) {
      await act(() => setLanguage(language));
      tooltips.add(screen.getByText(label).dataset.tooltip);
    }
    expect([label, tooltips.size]).toEqual([label, SUPPORTED_LANGUAGES.length]);
  }
  await act(() => setLanguage("de"));
});
