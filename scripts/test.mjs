// `npm test`: runs all checks and tests, even in a fresh clone. `--unit` or `--e2e` runs only these tests, and file
// names run only these files.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { runNode, TEMP } from "./children.mjs";
import { installPackages } from "./install-packages.mjs";

const UNIT = ["--project", "page", "--project", "host"];
const E2E = ["--project", "e2e"];

/** @typedef {{ passed: number, failed: number }} Count */

const args = process.argv.slice(2);
const files = args.filter((arg) => !arg.startsWith("--"));

installPackages();
const counts = await run();
const passed = counts.reduce((sum, count) => sum + count.passed, 0);
const failed = counts.reduce((sum, count) => sum + count.failed, 0);
console.log(`${passed} passed, ${failed} failed`);
process.exitCode = failed > 0 ? 1 : 0;

/** @returns {Promise<Count[]>} */
async function run() {
  if (args.includes("--unit")) return [await vitest("unit tests", [...UNIT, ...files])];
  if (args.includes("--e2e")) return [await vitest("end-to-end tests", [...E2E, ...files])];
  if (files.length > 0) return [await vitest("tests", files)];
  const counts = await Promise.all([
    check("types", "typescript/bin/tsc", "-p", "."),
    check("types of the page", "typescript/bin/tsc", "-p", "page"),
    check("lint", "@biomejs/biome/bin/biome", "check", "--error-on-warnings", "."),
    check("doors", "../scripts/doors.mjs"),
    check("build", "../scripts/build.mjs"),
    vitest("unit tests", UNIT),
  ]);
  // Run these tests last, because they need the build and the whole computer.
  return [...counts, await vitest("end-to-end tests", E2E)];
}

/**
 * Runs a check. A successful check counts as 0 tests, because the sum at the end is a number of tests.
 * @param {string} name
 * @param {string} program below node_modules
 * @param {string[]} args
 * @returns {Promise<Count>}
 */
async function check(name, program, ...args) {
  const { ok, output, seconds } = await node(join("node_modules", program), args);
  report(name, ok ? "ok" : "FAILED", seconds, ok ? "" : output);
  return { passed: 0, failed: ok ? 0 : 1 };
}

/**
 * @param {string} name
 * @param {string[]} args
 * @returns {Promise<Count>}
 */
async function vitest(name, args) {
  const file = join(TEMP, `${name}.json`);
  const reporters = ["--reporter=dot", "--reporter=json", `--outputFile.json=${file}`];
  // If only some files run, also show what passed tests print.
  const isWhole = files.length === 0;
  if (isWhole) reporters.push("--silent=passed-only");
  const { ok, output, seconds } = await node("node_modules/vitest/vitest.mjs", ["run", ...reporters, ...args]);
  const count = countOf(file);
  // An error outside the tests fails the run without a failed test, so count one failure.
  if (!ok && count.failed === 0) count.failed = 1;
  report(name, `${count.passed} passed, ${count.failed} failed`, seconds, ok && isWhole ? "" : output);
  return count;
}

/**
 * @param {string} file
 * @returns {Count}
 */
function countOf(file) {
  try {
    const { numPassedTests, numFailedTests, testResults } = JSON.parse(readFileSync(file, "utf8"));
    /** @type {{ status: string, assertionResults: unknown[] }[]} */
    const results = testResults;
    const broken = results.filter(
      ({ status, assertionResults }) => status === "failed" && assertionResults.length === 0,
    );
    return { passed: numPassedTests, failed: numFailedTests + broken.length };
  } catch {
    return { passed: 0, failed: 0 };
  }
}

/**
 * @param {string} name
 * @param {string} outcome
 * @param {number} seconds
 * @param {string} output
 */
function report(name, outcome, seconds, output) {
  console.log(`${name}: ${outcome} (${seconds.toFixed(1)} s)`);
  if (output) console.log(`\n${output.trim()}\n`);
}

/**
 * @param {string} program
 * @param {string[]} args
 */
async function node(program, args) {
  const start = performance.now();
  /** @type {Buffer[]} */
  const output = [];
  const env = process.stdout.isTTY ? { FORCE_COLOR: "1" } : { NO_COLOR: "1" };
  const code = await runNode([program, ...args], { env, onOutput: (chunk) => output.push(chunk) });
  return { ok: code === 0, output: Buffer.concat(output).toString(), seconds: (performance.now() - start) / 1000 };
}
