import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { DrawingsStore } from "../../../chart/drawings/drawings-store";
import type { SessionScene } from "./draw-sessions";
import { useProfilTool } from "./use-profil-tool";

test("a range that was started for one symbol isn't finished for another", () => {
  const scene = { step: 1, texts: { price: String } } as unknown as SessionScene;
  const placeOf = (symbol: string) => ({ panelId: "profil", symbol, group: "blue" }) as const;
  const { result, rerender } = renderHook(({ place }) => useProfilTool(place, scene, []), {
    initialProps: { place: placeOf("BTCUSD") as ReturnType<typeof placeOf> },
  });
  const press = (price: number) => act(() => result.current.draw({ price, profile: null }));
  act(() => result.current.chooseTool("bereich"));
  press(60_000);
  rerender({ place: placeOf("ETHUSD") });
  press(3000);
  press(3100);
  const prices = DrawingsStore.getState().drawings.map(({ points }) => points.map(({ price }) => price));
  expect(prices).toEqual([[3100, 3000]]);
});
