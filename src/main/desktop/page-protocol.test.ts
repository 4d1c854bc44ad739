/*
 * Checks which addresses `answerPage` answers with a file and which with status 404, using a real
 * folder tree in the system's temporary folder. Each file contains its own relative path, so the
 * body of an answer tells which file was read.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { answerPage } from "./page-protocol";

let folder: string;

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "page-"));
  mkdirSync(join(folder, "dist", "assets"), { recursive: true });
  // This name also begins with `dist`, so comparing paths without the separator at the end would
  // let `dist-more/secret.txt` through.
  mkdirSync(join(folder, "dist-more"));
  for (const file of ["dist/index.html", "dist/assets/a b.js", "dist/run.exe", "secret.txt", "dist-more/secret.txt"]) {
    writeFileSync(join(folder, file), file);
  }
});
afterAll(() => rmSync(folder, { recursive: true }));

// The URL parser resolves a plain `..` itself, but `..%2f` becomes a step upwards only when
// `fileOf` decodes the path. `%E0%A4%A` can't be decoded.
test.each([
  ["kestrova://terminal/index.html?x#y", "dist/index.html"],
  ["kestrova://terminal/assets/a%20b.js", "dist/assets/a b.js"],
  ["kestrova://terminal/", null],
  ["kestrova://terminal/missing.html", null],
  ["kestrova://terminal/run.exe", null],
  ["kestrova://elsewhere/index.html", null],
  ["kestrova://terminal/../secret.txt", null],
  ["kestrova://terminal/..%2fsecret.txt", null],
  ["kestrova://terminal/..%2fdist-more%2fsecret.txt", null],
  ["kestrova://terminal/%E0%A4%A", null],
])("%s returns %s", async (address, content) => {
  const answer = await answerPage(address, join(folder, "dist"));
  expect([answer.status, await answer.text()]).toEqual(content ? [200, content] : [404, ""]);
  if (content) expect(answer.headers.get("Content-Security-Policy")).toContain("script-src 'self'");
});
