import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useEffect } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ChartNoticeContext } from "../../controls/chart-notice-context";
import { t } from "../../texts";
import type { ChartOverlayProps } from "../contract";
import { type ChartOverlays, ChartOverlaysContext } from "../overlays";
import { ChartSlots } from "./ChartSlots";

beforeEach(() => void vi.spyOn(console, "error").mockImplementation(() => {}));
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

const listeners = new Set<() => void>();
const chart = {
  panelId: "p",
  onPrice: () => () => {},
  onFrame: (listener: () => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
} as unknown as ChartOverlayProps;

const again = () => screen.getByRole("button", { name: t("common.tryAgain") });

async function show(surface: ChartOverlays["surface"]) {
  await act(async () => {
    render(
      <ChartOverlaysContext value={{ surface }}>
        <ChartNoticeContext value={document.body}>
          <ChartSlots place="surface" chart={chart} />
        </ChartNoticeContext>
      </ChartOverlaysContext>,
    );
  });
}

const neighbour = { id: "neighbour", load: async () => () => <output>neighbour</output> };

test.each(["its code can't be loaded", "it throws while rendering", "a listener of its frames throws"])(
  "an overlay fails without affecting others, and a press shows it again, if %s",
  async (fault) => {
    let isBroken = true;
    const breakIf = (name: string) => {
      if (isBroken && fault === name) throw new Error("broken");
    };
    const Piece = ({ onFrame }: ChartOverlayProps) => {
      breakIf("it throws while rendering");
      useEffect(() => onFrame(() => breakIf("a listener of its frames throws")), [onFrame]);
      return <output>piece</output>;
    };
    const load = async () => {
      breakIf("its code can't be loaded");
      return Piece;
    };
    await show([{ id: "piece", load }, neighbour]);
    act(() => {
      for (const listener of listeners) listener();
    });
    expect(screen.queryByText("piece")).toBeNull();
    expect(screen.getByText("neighbour")).toBeTruthy();
    isBroken = false;
    await act(async () => fireEvent.click(again()));
    expect(screen.getByText("piece")).toBeTruthy();
  },
);
