/*
 * Tests the order of steps when the program quits, with each step replaced by a function that does
 * nothing or that the test controls. A test calls `hold` as the quit event would, then checks
 * whether the event was stopped and which steps ran. Promises that a test resolves by hand keep a
 * quit in progress, so that a second quit or a new start can come in between.
 */
import { expect, test, vi } from "vitest";
import { createQuit, type QuitSteps } from "./quit";

/**
 * The defaults describe a running bridge and a quit without an update. A step passed in `given`
 * replaces its default.
 */
function setUp(given: Partial<QuitSteps> = {}) {
  const steps = {
    hasBridge: () => true,
    storePage: vi.fn(async () => {}),
    shutDownBridge: vi.fn(async () => {}),
    killBridge: vi.fn(),
    isQuittingForUpdate: () => false,
    isInstallerCalled: () => false,
    spawnStandalone: vi.fn(() => {}),
    quit: vi.fn(),
    relaunch: vi.fn(),
    ...given,
  };
  const event = { preventDefault: vi.fn() };
  return { steps, event, quit: createQuit(steps) };
}

test("the first quit waits for the bridge, and the next quit isn't delayed", async () => {
  // Gets the promise's resolve function once `hold` calls `shutDownBridge`, which happens before
  // `hold` first waits.
  let stopped = () => {};
  const { steps, event, quit } = setUp({ shutDownBridge: () => new Promise((done) => (stopped = done)) });
  const held = quit.hold(event);
  expect(event.preventDefault).toHaveBeenCalledOnce();
  expect(steps.quit).not.toHaveBeenCalled();
  stopped();
  await held;
  expect(steps.spawnStandalone).toHaveBeenCalledOnce();
  expect(steps.quit).toHaveBeenCalledOnce();
  // The first `hold` has set `mayEnd`, so this call returns before it can stop the event or repeat
  // a step.
  await quit.hold(event);
  expect(event.preventDefault).toHaveBeenCalledOnce();
  expect(steps.quit).toHaveBeenCalledOnce();
});

test("a second quit doesn't wait for the bridge, but still waits until the user's changes are stored", async () => {
  let written = () => {};
  const { steps, event, quit } = setUp({
    storePage: () => new Promise((done) => (written = done)),
    // This promise never resolves, so only the second `hold` can reach `quit`. That is also why
    // the first call isn't awaited.
    shutDownBridge: () => new Promise(() => {}),
  });
  void quit.hold(event);
  const second = quit.hold(event);
  expect(event.preventDefault).toHaveBeenCalledTimes(2);
  // Lets waiting promise callbacks run, so that a `quit` that doesn't wait for `storePage` would
  // show up here.
  await Promise.resolve();
  expect(steps.quit).not.toHaveBeenCalled();
  written();
  await second;
  expect(steps.quit).toHaveBeenCalledOnce();
  // Only the first `hold` starts the standalone bridge, and that call is still waiting for the
  // bridge to stop.
  expect(steps.spawnStandalone).not.toHaveBeenCalled();
});

test("a quit for an installer isn't delayed, and kills the bridge first", async () => {
  const { steps, event, quit } = setUp({ isQuittingForUpdate: () => true, isInstallerCalled: () => true });
  await quit.hold(event);
  expect(event.preventDefault).not.toHaveBeenCalled();
  expect(steps.killBridge).toHaveBeenCalledOnce();
  expect(steps.shutDownBridge).not.toHaveBeenCalled();
  expect(steps.spawnStandalone).not.toHaveBeenCalled();
});

test("a quit before the installer runs gives the bridge time to finish its orders", async () => {
  // `isInstallerCalled` stays false, so the quit takes the normal, delayed path.
  const { steps, event, quit } = setUp({ isQuittingForUpdate: () => true });
  await quit.hold(event);
  expect(event.preventDefault).toHaveBeenCalledOnce();
  expect(steps.killBridge).not.toHaveBeenCalled();
  expect(steps.shutDownBridge).toHaveBeenCalledOnce();
  expect(steps.quit).toHaveBeenCalledOnce();
});

test("a start during the quit leads to exactly one new start after everything else has ended", async () => {
  let stopped = () => {};
  const { steps, event, quit } = setUp({ shutDownBridge: () => new Promise((done) => (stopped = done)) });
  expect(quit.takeSecondStart()).toBe(false);
  const held = quit.hold(event);
  expect([quit.takeSecondStart(), quit.takeSecondStart()]).toEqual([true, true]);
  // An installer may still run after this, and would end every program in the terminal's folder.
  expect(steps.relaunch).not.toHaveBeenCalled();
  stopped();
  await held;
  // `hold` has already called `relaunch` for the earlier starts, so this one must not call it
  // again.
  expect(quit.takeSecondStart()).toBe(true);
  expect(steps.relaunch).toHaveBeenCalledOnce();
});

test("a start in the last moment of a quit counts, too", async () => {
  const { steps, event, quit } = setUp();
  await quit.hold(event);
  // `hold` is finished and can't do the relaunch any more, so `takeSecondStart` calls it directly.
  expect(quit.takeSecondStart()).toBe(true);
  expect(steps.relaunch).toHaveBeenCalledOnce();
});

test("the program quits without a delay if there is no bridge yet", async () => {
  const { steps, event, quit } = setUp({ hasBridge: () => false });
  await quit.hold(event);
  expect(event.preventDefault).not.toHaveBeenCalled();
  expect(steps.spawnStandalone).toHaveBeenCalledOnce();
});
