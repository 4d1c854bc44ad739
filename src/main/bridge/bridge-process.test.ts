import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { expect, onTestFinished, test, vi } from "vitest";
import { startBridge } from "./bridge-process";

vi.mock("node:child_process", async (original) => ({ ...(await original<object>()), execFileSync: vi.fn() }));

test("on Windows, every signal ends all processes of the bridge, but no later process with the same id", async () => {
  const platform = Object.getOwnPropertyDescriptor(process, "platform") as PropertyDescriptor;
  onTestFinished(() => void Object.defineProperty(process, "platform", platform));
  Object.defineProperty(process, "platform", { ...platform, value: "win32" });
  const bridge = startBridge(process.execPath, ["-e", "setInterval(() => {}, 1000)"], { env: process.env });
  const ended = once(bridge, "exit");
  bridge.kill("SIGTERM");
  const kill = ["taskkill", ["/F", "/T", "/PID", String(bridge.pid)], expect.anything()];
  expect(vi.mocked(execFileSync).mock.calls).toEqual([kill]);
  await ended;
  bridge.kill("SIGKILL");
  expect(execFileSync).toHaveBeenCalledOnce();
});
