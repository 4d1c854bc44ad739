import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { missingBridge } from "./missing-bridge.mjs";
import { noticeOf, packageOf } from "./notices.mjs";

test("no package is built without a bridge program and its version", () => {
  const root = mkdtempSync(join(tmpdir(), "package-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  expect(missingBridge(root, "linux")).toContain("Brantel-Bridge and version.json");
  mkdirSync(join(root, "bridge/win"), { recursive: true });
  writeFileSync(join(root, "bridge/win/Brantel-Bridge.exe"), "");
  expect(missingBridge(root, "win32")).toMatch(/: version\.json must lie in .*win/);
  writeFileSync(join(root, "bridge/win/version.json"), "{}");
  expect(missingBridge(root, "win32")).toBeNull();
  expect(missingBridge(root, "darwin")).toContain(join("bridge", "mac"));
});

test("the notice of a bundled module is that of its own package", () => {
  const react = packageOf("/app/node_modules/react/index.js?commonjs");
  expect(react).toBe("node_modules/react");
  expect(packageOf("/app/node_modules/a/node_modules/@b/c/x.js")).toBe("node_modules/a/node_modules/@b/c");
  expect(packageOf("/app/page/frame/main.tsx")).toBeUndefined();
  expect(noticeOf("node_modules/react")).toMatch(/^react \d[\s\S]*Permission is hereby granted/);
});
