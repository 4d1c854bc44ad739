import { act, renderHook } from "@testing-library/react";
import { expect, it } from "vitest";
import { lookAtPlaces, usePlaceShown, watchPlace } from "./places";

it("a floating window isn't completely visible while the edge of the workspace cuts off its content", () => {
  const workspace = document.body.appendChild(document.createElement("main"));
  workspace.getBoundingClientRect = () => new DOMRect(0, 0, 500, 500);
  const free = workspace.appendChild(document.createElement("section"));
  free.dataset.freeWindow = "";
  watchPlace("ticket", free);
  const { result } = renderHook(() => usePlaceShown("ticket"));
  const isShownAt = (left: number, top: number) => {
    free.getBoundingClientRect = () => new DOMRect(left, top, 100, 100);
    act(lookAtPlaces);
    return result.current;
  };
  expect([isShownAt(-20, 0), isShownAt(420, 0), isShownAt(0, 420)]).toEqual([false, false, false]);
  // The window may touch the edge, and its empty margin may be beyond the edge.
  expect([isShownAt(400.4, 400.4), isShownAt(-8, 0)]).toEqual([true, true]);
});
