import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TerminalUpdateStatus } from "../../../src/page-api/types";
import { later, pushChannel } from "../../state/test-host";
import { UpdateBanner } from "./UpdateBanner";

const statuses = pushChannel<TerminalUpdateStatus>();
let first = later<TerminalUpdateStatus>();
const install = vi.fn();
const tell = (status: TerminalUpdateStatus) => act(async () => statuses.send(status));
const shown = () => screen.queryByRole("region")?.textContent ?? screen.queryByRole("status")?.textContent ?? null;

beforeEach(() => {
  localStorage.clear();
  first = later();
  install.mockReset();
  const updater = { get: () => first.promise, onStatus: statuses.on, check: vi.fn(), install };
  vi.stubGlobal("terminal", { updater });
  render(<UpdateBanner />);
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test("a version that the user has postponed isn't offered again, but its download is shown", async () => {
  await tell({ state: "available", version: "2.0.0" });
  fireEvent.click(screen.getByRole("button", { name: "Später" }));
  expect(shown()).toBeNull();
  cleanup();
  render(<UpdateBanner />);
  await tell({ state: "available", version: "2.0.0" });
  expect(shown()).toBeNull();
  await tell({ state: "downloading", version: "2.0.0", percent: 130 });
  expect(shown()).toContain("100%");
  await tell({ state: "available", version: "2.1.0" });
  expect(shown()).toContain("v2.1.0");
  await tell({ state: "verifying", version: "2.1.0" });
  expect(shown()).toBeNull();
});

test("the first answer is ignored if a newer status has arrived, and two clicks restart the program only once", async () => {
  await tell({ state: "ready", version: "2.0.0" });
  await act(async () => first.settle({ state: "idle" }));
  const installing = later<object>();
  install.mockReturnValue(installing.promise);
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const restart = screen.getByRole("button", { name: "Jetzt neu starten" });
  fireEvent.click(restart);
  fireEvent.click(restart);
  expect(install).toHaveBeenCalledTimes(1);
  await act(async () => installing.settle({ ok: false, error: "not_ready" }));
  expect(warn).toHaveBeenCalledWith("[updater] install failed:", "not_ready");
  fireEvent.click(restart);
  expect(install).toHaveBeenCalledTimes(2);
});

test("in the toolbar, the update is one button that opens the details", async () => {
  cleanup();
  render(<UpdateBanner ort="leiste" />);
  await tell({ state: "available", version: "2.0.0" });
  expect(screen.queryByRole("button", { name: "Später" })).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: "Update v2.0.0 verfügbar" }));
  fireEvent.click(screen.getByRole("button", { name: "Später" }));
  expect(screen.queryAllByRole("button")).toEqual([]);
});

test("the regular check leaves the dialog about a ready update open, but blocks its button", async () => {
  cleanup();
  render(<UpdateBanner ort="leiste" />);
  const ready = { state: "ready", version: "2.0.0" } as const;
  await tell(ready);
  fireEvent.click(screen.getByRole("button", { name: "Update v2.0.0 bereit" }));
  const restart = () => screen.getByRole<HTMLButtonElement>("button", { name: "Jetzt neu starten" });
  const button = restart();
  for (const state of ["checking", "available", "downloading", "verifying"] as const) {
    await tell({ state, ...(state !== "checking" && { version: "2.0.0" }) });
    expect([restart(), button.disabled]).toEqual([button, true]);
  }
  await tell(ready);
  expect([restart(), button.disabled]).toEqual([button, false]);
  await tell({ state: "checking" });
  await tell({ state: "available", version: "2.1.0" });
  screen.getByRole("button", { name: "Jetzt aktualisieren" });
  await tell({ state: "checking" });
  expect(screen.queryByRole("dialog")).toBeNull();
});
