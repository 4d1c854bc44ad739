import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useEffect } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { sendEvent } from "../../state/window-events";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { Button, guardPresses } from "../../ui";
import type { PanelProps } from "../panel-props";
import { PANELS } from "../panels";
import { FloatWorkspace } from "./FloatWorkspace";

afterEach(cleanup);

const windows = () => screen.queryAllByRole("region").map((window) => window.getAttribute("aria-label"));
const modelOf = (...ids: string[]) => ({
  panels: ids.map((id, z) => ({ id, component: id, title: id, x: 0, y: 0, width: 300, height: 200, z })),
  nextZ: ids.length,
});

test("a server copy that arrives late is shown, and the user's later changes are kept", async () => {
  const { unmount } = render(<FloatWorkspace />);
  await act(async () => {});
  expect(windows()).toEqual(["Chart — XAUUSD", "Watchlist", "Trade-Panel"]);
  act(() => WorkspaceStore.getState().setFloatModel(modelOf("news", "coach")));
  expect(windows()).toEqual(["news", "coach"]);

  fireEvent.click(screen.getAllByRole("button", { name: "Schließen" })[0] as HTMLElement);
  act(() => WorkspaceStore.setState({ syncStatus: "synced" }));
  expect(windows()).toEqual(["coach"]);
  unmount();
  expect(WorkspaceStore.getState().currentConfig.floatModel).toMatchObject({ panels: [{ id: "coach" }] });
});

test("opening a saved layout shows its panels in windows", () => {
  WorkspaceStore.getState().setFloatModel(modelOf("news"));
  render(<FloatWorkspace />);
  const panels = Object.fromEntries(["coach", "pending"].map((id) => [id, { id, contentComponent: id, title: id }]));
  act(() => sendEvent("brantel:load-layout", { dockModel: { panels } }));
  expect(windows().sort()).toEqual(["coach", "pending"]);
  // A damaged layout doesn't replace the windows on the screen.
  act(() => sendEvent("brantel:load-layout", { dockModel: 5 }));
  expect(windows()).toHaveLength(2);
});

test("the title of a chart's window names the symbol that the chart shows now", async () => {
  vi.spyOn(PANELS.chart, "load").mockResolvedValue(TitledPanel);
  WorkspaceStore.getState().setFloatModel(modelOf("chart"));
  render(<FloatWorkspace />);
  await vi.waitFor(() => expect(windows()).toEqual(["Chart — BTCUSD"]));
  vi.restoreAllMocks();
});

test("the first press on a partly covered button that can cost money only brings its window to the front", async () => {
  guardPresses((wasCovered) => (wasCovered ? "was covered" : "has moved"));
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 300, 200));
  const close = vi.fn();
  vi.spyOn(PANELS.positions, "load").mockResolvedValue(() => (
    <Button variant="danger" onClick={close}>
      Close
    </Button>
  ));
  WorkspaceStore.getState().setFloatModel(modelOf("positions", "news"));
  render(<FloatWorkspace />);
  const button = await screen.findByRole("button", { name: "Close" });
  const mouse = { pointerType: "mouse", pointerId: 1, bubbles: true, cancelable: true };
  const press = async (detail: number, heldMs = 0) => {
    fireEvent.pointerDown(button, mouse);
    await new Promise((resolve) => setTimeout(resolve, heldMs));
    fireEvent(button, new PointerEvent("click", { ...mouse, detail }));
    return close.mock.calls.length;
  };
  expect(await press(1)).toBe(0);
  // Whoever keeps pressing, for example in a crash, closes the position as soon as there was time to read the button.
  expect(await press(2, 650)).toBe(0);
  expect(screen.getByRole("tooltip").textContent).toBe("was covered");
  expect([await press(3), await press(4)]).toEqual([1, 1]);
  vi.restoreAllMocks();
});

function TitledPanel({ setTitle }: PanelProps) {
  useEffect(() => setTitle?.("Chart — BTCUSD"), [setTitle]);
  return null;
}
