import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { StrictMode } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ChartOverlayProps } from "../../chart/contract";
import { ChartNoticeContext } from "../../controls/chart-notice-context";
import { ChartToolsStore } from "../../state/workspace/chart-tools-store";
import { findIndicatorDef, type IndicatorValue } from "../catalogue";
import { IndicatorStore } from "../indicator-store";
import { VwapAnchorPick } from "../manager/VwapAnchorPick";
import { VwapAnchorPickStore } from "../vwap-anchor-pick";
import { IndicatorSettingsDialog } from "./IndicatorSettingsDialog";
import { sanitizeIndicatorParams } from "./sanitize-params";

const PANEL = "chart-main";
const store = () => IndicatorStore.getState();
const stored = () => store().get(PANEL)[0];

beforeEach(() => store().clearPanel(PANEL));
afterEach(cleanup);

function open(defId: string) {
  const id = store().add(PANEL, defId) ?? "";
  const onClose = vi.fn(() => view.unmount());
  const view = render(
    <StrictMode>
      <IndicatorSettingsDialog open panelId={PANEL} subject={id} onClose={onClose} />
    </StrictMode>,
  );
  return { view, before: stored() };
}
const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const type = (label: string, text: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value: text } });

test.each<[string, string, number, number]>([
  ["sma", "period", 900, 500],
  ["sma", "period", Number.NaN, 20],
  ["sma", "period", 0, 20],
  ["bb", "mult", 0.04, 0.5],
  ["bb", "mult", 2.37, 2.4],
])("in the settings of %s, %s %d becomes %d", (defId, key, given, taken) => {
  const params = sanitizeIndicatorParams({ [key]: given, fenster: "eigen" }, findIndicatorDef(defId)?.params ?? []);
  expect(params).toMatchObject({ [key]: taken, fenster: "eigen", source: "close" } satisfies Record<
    string,
    IndicatorValue
  >);
});

test.each<[string, (dialog: ReturnType<typeof open>) => void]>([
  ["Abbrechen", () => press("Abbrechen")],
  ["the cross", () => press("Schliessen")],
  ["Escape", () => fireEvent.keyDown(screen.getByRole("dialog"), { key: "Escape" })],
  ["closing the panel", ({ view }) => view.unmount()],
  ["leaving the page", () => window.dispatchEvent(new Event("pagehide"))],
])("the chart shows every change at once, and %s undoes all changes", (_, leave) => {
  const dialog = open("rsi");
  type("Periode", "30");
  type("Wo anzeigen?", "1");
  fireEvent.click(within(screen.getByRole("group", { name: "RSI" })).getByRole("button", { name: "4px" }));
  expect(stored()).toMatchObject({ params: { period: 30, fenster: "gemeinsam" }, widths: { rsi: 4 } });
  leave(dialog);
  // The indicator had no `fenster` before, so `fenster` must be gone again.
  expect(stored()).toEqual(dialog.before);
});

test("confirmed settings are stored, and limited to the ranges of the indicator", () => {
  open("sma");
  type("Periode", "");
  expect(screen.getByLabelText("Periode")).toHaveProperty("value", "");
  expect(stored()?.params.period).toBe(20);
  type("Periode", "900");
  press("Uebernehmen");
  expect(screen.queryByRole("dialog")).toBeNull();
  expect(stored()?.params.period).toBe(500);
});

test("the dialog closes while the user picks the start of a VWAP in the chart", () => {
  open("vwap");
  type("Ab wann", "5");
  expect(screen.getByText(/noch nicht gesetzt/)).toBeDefined();
  ChartToolsStore.getState().setDrawingTool("horizontal");
  press("Im Chart setzen");
  expect(ChartToolsStore.getState().drawingTool).toBe("none");
  expect(screen.queryByRole("dialog")).toBeNull();
  expect(stored()?.params.anker).toBe("manuell");
  expect(VwapAnchorPickStore.getState().aktiv).toEqual({ panelId: PANEL, instanceId: stored()?.id });

  const chart = { panelId: PANEL, timeframe: "H1", chartRef: {}, barsRef: {} } as unknown as ChartOverlayProps;
  render(
    <ChartNoticeContext.Provider value={document.body}>
      <VwapAnchorPick {...chart} />
    </ChartNoticeContext.Provider>,
  );
  const question = () => screen.queryByText(/^Klicke auf die Kerze/);
  expect(question()).not.toBeNull();
  act(() => store().clearPanel(PANEL));
  expect(question()).toBeNull();
});
