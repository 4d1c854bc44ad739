import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { SettingsStore } from "../../state/settings-store";
import { chartColours } from "../../state/theme/theme-colors";
import { ChartDesignStore, useEffectiveChartDesign } from "../chart-design-store";
import { fullDesign } from "../chart-look";
import type { ChartDialogProps } from "../overlays";
import { ChartSettingsDialog } from "./ChartSettingsDialog";

const COLOURS = chartColours("dark", SettingsStore.getState().customTheme);
const onClose = vi.fn();

/** Passes the previewed look back to the dialog, as a real chart does. */
function Chart({ open }: { open: boolean }) {
  const design = fullDesign(useEffectiveChartDesign("a"), COLOURS, true);
  const props = { open, panelId: "a", look: { design }, onClose } as unknown as ChartDialogProps;
  return <ChartSettingsDialog {...props} />;
}

const store = () => ChartDesignStore.getState();
const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const grid = () => screen.getByRole<HTMLInputElement>("checkbox", { name: "Raster anzeigen" });

afterEach(() => {
  cleanup();
  store().reset("a", "global");
});

test("a change in the dialog is visible at once, but is stored only when the user applies it", () => {
  store().apply("b", { bull: "#00ff00" }, "this");
  const { rerender } = render(<Chart open />);
  fireEvent.click(grid());
  fireEvent.change(screen.getByLabelText("Kerze steigend"), { target: { value: "#123456" } });
  expect(grid().checked).toBe(false);
  expect(screen.getByLabelText<HTMLInputElement>("Docht steigend").value).toBe("#123456");
  expect(store().vorschau).toEqual({ a: { showGrid: false, bull: "#123456" } });
  fireEvent.click(screen.getByRole("radio", { name: /Global/ }));
  rerender(<Chart open={false} />);
  expect(store()).toMatchObject({ vorschau: {}, global: {}, byPanel: { b: { bull: "#00ff00" } } });

  rerender(<Chart open />);
  expect(grid().checked).toBe(true);
  fireEvent.click(grid());
  press("Übernehmen");
  expect(onClose).toHaveBeenCalledOnce();
  // The dialog has kept the scope "global", which was chosen before it was closed.
  expect(store()).toMatchObject({ global: { showGrid: false }, byPanel: { b: { bull: "#00ff00" } } });
});

test("a reset shows the defaults at once, but is stored only when the user applies it", () => {
  store().apply("a", { showGrid: false }, "this");
  render(<Chart open />);
  expect(grid().checked).toBe(false);
  press("Zurücksetzen");
  expect(grid().checked).toBe(true);
  expect(store().byPanel).toEqual({ a: { showGrid: false } });
  press("Übernehmen");
  expect(store().byPanel).toEqual({});
});

test("without a change, nothing is stored, so other charts keep their designs", () => {
  store().apply("b", { bull: "#00ff00" }, "this");
  render(<Chart open />);
  fireEvent.click(screen.getByRole("radio", { name: /Global/ }));
  press("Übernehmen");
  expect(store().byPanel).toEqual({ b: { bull: "#00ff00" } });
});
