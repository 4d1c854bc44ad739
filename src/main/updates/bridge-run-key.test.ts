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
])("reads a path %s", (_case, path, expected) => {
  expect(new BridgeRunKey({ platform: "win32", reg: () => output(path) }).version(ROOT)).toBe(expected);
});

test("a missing value is none, and other systems have no such key", () => {
  const reg = vi.fn(() => {
    throw new Error("exit 1");
  });
  expect(new BridgeRunKey({ platform: "win32", reg }).version(ROOT)).toBeNull();
  expect(new BridgeRunKey({ platform: "linux", reg }).version(ROOT)).toBeNull();
  expect(reg).toHaveBeenCalledOnce();
});
