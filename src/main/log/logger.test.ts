/*
 * Tests the logger with real files in a temporary folder that is created for each test and deleted
 * afterwards. A second `makeLogger` on the same folder plays a restart of the program, which must
 * cope with the files it finds. Tests prepare these files by writing them directly, and use `held`
 * to make a file refuse access for a while, as if another program had it open.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { held } from "../testing/held-files";
import { createLogger } from "./logger";

// Vitest moves this call above the imports, so the logger already gets the replaced `node:fs`.
// That is why the helper is imported inside the function.
vi.mock("node:fs", async (original) => (await import("../testing/held-files")).refuseHeld(await original()));

let folder: string;
const read = (name = "main.log") => readFileSync(join(folder, "logs", name), "utf8");
const makeLogger = () =>
  createLogger(
    () => folder,
    () => {},
  );

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "log-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test("each call writes one line, with secrets masked in records and strings unchanged", () => {
  makeLogger().warn("bridge", "state:", { token: "S3", n: 1 }, undefined, 10n);
  // The undefined part becomes empty text, which leaves two spaces before the 10. The bigint
  // matters because `JSON.stringify` would throw on it.
  expect(read()).toMatch(
    /^\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3}] \[WARN] \[bridge] state: {"token":"\*{3}redacted\*{3}","n":1} {2}10\n$/,
  );
});

test("a new log file starts when the old one is full, measured in bytes and not in characters", () => {
  const logger = makeLogger();
  logger.log("app", "first");
  writeFileSync(join(folder, "logs", "main.1.log"), "older");
  writeFileSync(join(folder, "logs", "main.log"), "x".repeat(5 * 1024 * 1024 - 100));

  const restarted = makeLogger();
  // In UTF-8 these 60 characters take 120 bytes, more than the 100 bytes left in the file. A count
  // of characters would miss that.
  restarted.log("app", "ü".repeat(60));
  expect(read()).toContain("üüü");
  expect(statSync(join(folder, "logs", "main.1.log")).size).toBe(5 * 1024 * 1024 - 100);
  expect(read("main.2.log")).toBe("older");
});

test("all older log files are kept while another program blocks the current file", () => {
  const logger = makeLogger();
  logger.log("app", "first");
  for (const number of [1, 2, 3]) writeFileSync(join(folder, "logs", `main.${number}.log`), `copy ${number}`);
  writeFileSync(join(folder, "logs", "main.log"), "x".repeat(5 * 1024 * 1024));
  const restarted = makeLogger();
  held.set(join(folder, "logs", "main.log"), 3);
  for (let line = 0; line < 3; line++) restarted.log("app", "while it is read");
  // Three failed attempts must not move the copies on each time, or "copy 3" and then the others
  // would be lost.
  expect([1, 2, 3].map((number) => read(`main.${number}.log`))).toEqual(["copy 1", "copy 2", "copy 3"]);
  restarted.log("app", "afterwards");
  // The new file has a single line: the three lines logged during the block aren't added later.
  expect(read()).toMatch(/^.* afterwards\n$/);
  expect([2, 3].map((number) => read(`main.${number}.log`))).toEqual(["copy 1", "copy 2"]);

  // This time, another program blocks a file halfway through the rotation.
  const older = () => [2, 3].map((number) => read(`main.${number}.log`));
  writeFileSync(join(folder, "logs", "main.1.log"), "copy 0");
  // Plays the state after an interrupted rotation, in which the full file already has a temporary
  // name but no number yet.
  writeFileSync(join(folder, "logs", "main.0.log"), "moved aside");
  writeFileSync(join(folder, "logs", "main.log"), "x".repeat(5 * 1024 * 1024));
  held.set(join(folder, "logs", "main.0.log"), 1);
  makeLogger().log("app", "new file");
  expect(older()).toEqual(["copy 0", "copy 1"]);
  writeFileSync(join(folder, "logs", "main.log"), "x".repeat(5 * 1024 * 1024));
  makeLogger().log("app", "next file");
  // The file that was held up now gets number 1, and the older copies aren't moved a second time.
  expect([read("main.1.log"), ...older()]).toEqual(["moved aside", "copy 0", "copy 1"]);
});

test("the last lines can be read, and there are none before the first one was written", () => {
  const logger = makeLogger();
  expect(logger.tail(5)).toEqual([]);
  for (const line of ["one", "two", "x".repeat(400)]) logger.log("app", line);
  // Fractions are cut off, and at least one line is returned. A number that is too large gives all
  // the lines there are.
  expect(logger.tail(2.9)).toHaveLength(2);
  expect(logger.tail(-3)).toHaveLength(1);
  expect(logger.tail(500)).toHaveLength(3);
  // The line contains 400 characters of text, so this shows that long lines are shortened.
  expect(logger.tail(1)[0]).toHaveLength(300);
});

test("if the log's folder can't be created, the lines are lost, but no error is thrown", () => {
  // A plain file stands where the data folder should be, so no folder can be created below it.
  const file = join(folder, "file");
  writeFileSync(file, "");
  const logger = createLogger(
    () => file,
    () => {},
  );
  // The crash handlers in `index.ts` rely on this false to write the error to the console instead.
  expect(logger.error("fatal", "lost")).toBe(false);
  expect(logger.tail(1)).toEqual([]);
});
