import { cleanup, render } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { ChartOverlayProps } from "../../../chart/contract";
import type { EinstiegeStand } from "../../crypto/entries/entries-feed";
import { TranchenStore } from "../../crypto/tranchen-view-store";
import { EntryMarkers } from "./EntryMarkers";

const feed = vi.hoisted(() => ({ stand: { art: "laedt" } as unknown }));
vi.mock("../../crypto/entries/use-einstiege", () => ({ useEinstiege: () => feed.stand }));

afterEach(cleanup);

test("a chart gets the slow layer for markers only with its first entry, and a new series gets a new layer", () => {
  TranchenStore.getState().setzeAktiv(true);
  const newSeries = () => ({ attachPrimitive: vi.fn(), detachPrimitive: vi.fn() });
  const seriesRef = { current: newSeries() };
  const show = (chartVersion: number) => {
    const chart = {
      crypto: { connected: true, exchangeId: "bitget", pair: "BTCUSDT" },
      exchangeRecord: () => undefined,
      seriesRef,
      barsRef: { current: [] },
      chartVersion,
      barsTick: 0,
    };
    return <EntryMarkers {...(chart as unknown as ChartOverlayProps)} />;
  };
  const { rerender } = render(show(1));
  expect(seriesRef.current.attachPrimitive).not.toHaveBeenCalled();

  const einstiege = [{ id: "1", zeitMs: 1000, preis: 1, menge: 1, gebuehr: null }];
  const seite = { seite: "long", einstiege, positionsGroesse: 1, unerklaert: 0, historieVollstaendig: true } as const;
  feed.stand = { art: "da", antwort: { seiten: [seite] } } as unknown as EinstiegeStand;
  rerender(show(1));
  const before = seriesRef.current;
  expect(before.attachPrimitive).toHaveBeenCalledOnce();

  seriesRef.current = newSeries();
  rerender(show(2));
  expect(before.detachPrimitive).toHaveBeenCalledOnce();
  expect(seriesRef.current.attachPrimitive).toHaveBeenCalledOnce();
});
