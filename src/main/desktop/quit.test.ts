import { expect, test, vi } from "vitest";
import { createQuit, type QuitSteps } from "./quit";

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

test("the first quit waits for the bridge, the next one passes", async () => {
  let stopped = () => {};
  const { steps, event, quit } = setUp({ shutDownBridge: () => new Promise((done) => (stopped = done)) });
  const held = quit.hold(event);
  expect(event.preventDefault).toHaveBeenCalledOnce();
  expect(steps.quit).not.toHaveBeenCalled();
  stopped();
  await held;
  expect(steps.spawnStandalone).toHaveBeenCalledOnce();
  expect(steps.quit).toHaveBeenCalledOnce();
  await quit.hold(event);
  expect(event.preventDefault).toHaveBeenCalledOnce();
  expect(steps.quit).toHaveBeenCalledOnce();
});

test("who asks twice waits for no bridge, but what he did is on the disk", async () => {
  let written = () => {};
  const { steps, event, quit } = setUp({
    storePage: () => new Promise((done) => (written = done)),
    shutDownBridge: () => new Promise(() => {}),
  });
  void quit.hold(event);
  const second = quit.hold(event);
  expect(event.preventDefault).toHaveBeenCalledTimes(2);
  await Promise.resolve();
  expect(steps.quit).not.toHaveBeenCalled();
  written();
  await second;
  expect(steps.quit).toHaveBeenCalledOnce();
  expect(steps.spawnStandalone).not.toHaveBeenCalled();
});

test("a quit for an update waits for nothing, and its installer finds no bridge running", async () => {
  const { steps, event, quit } = setUp({ isQuittingForUpdate: () => true, isInstallerCalled: () => true });
  await quit.hold(event);
  expect(event.preventDefault).not.toHaveBeenCalled();
  expect(steps.killBridge).toHaveBeenCalledOnce();
  expect(steps.shutDownBridge).not.toHaveBeenCalled();
  expect(steps.spawnStandalone).not.toHaveBeenCalled();
});

test("who quits before the installer runs takes no order from the bridge's hands", async () => {
  const { steps, event, quit } = setUp({ isQuittingForUpdate: () => true });
  await quit.hold(event);
  expect(event.preventDefault).toHaveBeenCalledOnce();
  expect(steps.killBridge).not.toHaveBeenCalled();
  expect(steps.shutDownBridge).toHaveBeenCalledOnce();
  expect(steps.quit).toHaveBeenCalledOnce();
});

test("a start during the quit is made up for when all else has ended, and only one", async () => {
  let stopped = () => {};
  const { steps, event, quit } = setUp({ shutDownBridge: () => new Promise((done) => (stopped = done)) });
  expect(quit.takeSecondStart()).toBe(false);
  const held = quit.hold(event);
  expect([quit.takeSecondStart(), quit.takeSecondStart()]).toEqual([true, true]);
  // What follows may be an installer, which ends every program in the terminal's folder.
  expect(steps.relaunch).not.toHaveBeenCalled();
  stopped();
  await held;
  expect(quit.takeSecondStart()).toBe(true);
  expect(steps.relaunch).toHaveBeenCalledOnce();
});

test("a start in the last moment of a quit counts too", async () => {
  const { steps, event, quit } = setUp();
  await quit.hold(event);
  expect(quit.takeSecondStart()).toBe(true);
  expect(steps.relaunch).toHaveBeenCalledOnce();
});

test("before there is a bridge the program ends at once", async () => {
  const { steps, event, quit } = setUp({ hasBridge: () => false });
  await quit.hold(event);
  expect(event.preventDefault).not.toHaveBeenCalled();
  expect(steps.spawnStandalone).toHaveBeenCalledOnce();
});
