import { expect, test, vi } from "vitest";
import { BridgeRunKey } from "./bridge-run-key";

const ROOT = "C:\\Users\\Jürgen\\AppData\\Roaming\\Kestrova Terminal\\bridge";
const output = (path: string) => `\r\nHKEY_CURRENT_USER\\...\\Run\r\n    Brantel-Bridge    REG_SZ    "${path}"\r\n\r\n`;
const below = (name: string) => ROOT.replace("Jürgen", name);

test.each([
  ["in the console's code page", `${below("J\x81rgen")}\\0.3.77\\Brantel-Bridge.exe`, "0.3.77"],
  ["with a letter that the code page lacks", `${below("J?rgen")}\\0.3.77\\Brantel-Bridge.exe`, "0.3.77"],
  ["in other letter case", `${ROOT.toLowerCase()}\\1.2\\brantel-bridge.exe`, "1.2"],
  ["of the shipped bridge", "C:\\Program Files\\Kestrova\\resources\\bridge\\Brantel-Bridge.exe", null],
  ["in another folder", "D:\\bridge\\0.3.77\\Brantel-Bridge.exe", null],
  ["without a version", `${ROOT}\\.staging\\Brantel-Bridge.exe`, null],
])("a version is read only from a path in the folder of bridge updates: a path %s", async (_case, path, expected) => {
  const runKey = new BridgeRunKey({ platform: "win32", reg: async () => output(path) });
  expect(await runKey.version(ROOT)).toBe(expected);
});

test("a missing entry returns null, an unreadable entry throws, and other systems have no entry", async () => {
  const reg = vi.fn().mockRejectedValueOnce(Object.assign(new Error("exit 1"), { code: 1 }));
  const runKey = new BridgeRunKey({ platform: "win32", reg });
  expect(await runKey.version(ROOT)).toBeNull();
  reg.mockRejectedValue(Object.assign(new Error("timed out"), { code: null, killed: true }));
  await expect(runKey.version(ROOT)).rejects.toThrow("timed out");
  reg.mockClear();
  expect(await new BridgeRunKey({ platform: "linux", reg }).version(ROOT)).toBeNull();
  expect(reg).not.toHaveBeenCalled();
});
