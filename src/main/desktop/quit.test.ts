import { expect, test, vi } from "vitest";
import { createQuitHandler, type QuitSteps } from "./quit";

function setUp(given: Partial<QuitSteps> = {}) {
  const steps = {
    hasBridge: () => true,
    shutDownBridge: vi.fn(async () => {}),
    isQuittingForUpdate: () => false,
    spawnStandalone: vi.fn(() => {}),
    quit: vi.fn(),
    ...given,
  };
  const event = { preventDefault: vi.fn() };
  return { steps, event, onQuit: createQuitHandler(steps) };
}

test("the first quit waits for the bridge, the next one passes", async () => {
  let stopped = () => {};
  const { steps, event, onQuit } = setUp({ shutDownBridge: () => new Promise((done) => (stopped = done)) });
  const held = onQuit(event);
  expect(event.preventDefault).toHaveBeenCalledOnce();
  expect(steps.quit).not.toHaveBeenCalled();
  stopped();
  await held;
  expect(steps.spawnStandalone).toHaveBeenCalledOnce();
  expect(steps.quit).toHaveBeenCalledOnce();
  await onQuit(event);
  expect(event.preventDefault).toHaveBeenCalledOnce();
  expect(steps.quit).toHaveBeenCalledOnce();
});

test("an update's installer finds no standalone bridge running", async () => {
  const { steps, event, onQuit } = setUp({ isQuittingForUpdate: () => true });
  await onQuit(event);
  expect(steps.spawnStandalone).not.toHaveBeenCalled();
  expect(steps.quit).toHaveBeenCalledOnce();
});

test("before there is a bridge the program ends at once", async () => {
  const { steps, event, onQuit } = setUp({ hasBridge: () => false });
  await onQuit(event);
  expect(event.preventDefault).not.toHaveBeenCalled();
  expect(steps.spawnStandalone).toHaveBeenCalledOnce();
});
