import { expect, test } from "vitest";
import { cmpVersion, platformKey } from "./version-text";

test.each([
  ["1.2", "1.2.0", 0],
  ["1.10", "1.9", 1],
  ["0.3.99", "0.3.206", -1],
  ["2", "1.9.9.9", 1],
])("version %s compared with %s gives %d", (a, b, expected) => {
  expect(cmpVersion(a, b)).toBe(expected);
  expect(cmpVersion(b, a)).toBe(expected === 0 ? 0 : -expected);
});

test.each([
  ["win32", "arm64", "win-x64"],
  ["darwin", "arm64", "mac-arm64"],
  ["darwin", "x64", "mac-x64"],
  ["linux", "arm64", "linux-x64"],
])("%s on %s uses the package %s", (platform, arch, key) => {
  expect(platformKey(platform, arch)).toBe(key);
});
