import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { guardPresses } from "./press-guard";
import { Toaster } from "./Toaster";
import { ToastsOf } from "./ToastsOf";
import { toast } from "./toast";

beforeAll(() => guardPresses(() => ""));
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
});

function sendMouse(type: string, target: Element, clientX: number): void {
  const event = new PointerEvent(type, {
    pointerType: "mouse",
    pointerId: 1,
    clientX,
    bubbles: true,
    cancelable: true,
  });
  Object.defineProperty(event, "timeStamp", { value: performance.now() });
  document.elementFromPoint = () => target;
  fireEvent(target, event);
}

test.each([
  ["over the page", <Toaster key="" label="" closeLabel="" />],
  ["in a panel", <ToastsOf key="" place="panel" closeLabel="" />],
])("when a message %s goes away, the next message's button doesn't take the press that was meant for it", (_, list) => {
  render(list);
  const sent: string[] = [];
  const show = (id: string) => {
    const action = { label: "Send anyway", onClick: () => sent.push(id) };
    toast.show({ id, text: id, place: "panel", duration: null, action });
  };
  act(() => ["first", "second"].forEach(show));
  const buttonOf = (id: string) => screen.getByText(id).closest("[role=status]")?.querySelector("button") as Element;
  sendMouse("pointermove", document.body, 500);
  sendMouse("pointermove", buttonOf("first"), 100);
  act(() => toast.dismiss("first"));
  sendMouse("pointerover", buttonOf("second"), 100);
  const press = () => {
    vi.advanceTimersByTime(5000);
    const button = buttonOf("second");
    sendMouse("pointerdown", button, 100);
    sendMouse("click", button, 100);
  };
  press();
  expect(sent).toEqual([]);
  press();
  expect(sent).toEqual(["second"]);
});
