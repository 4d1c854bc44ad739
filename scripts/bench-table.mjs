// Runs the benchmarks and prints the table. Each file in `bench` that exports `row` adds one or more lines.
import { readdirSync } from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { createServer } from "vite";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const TITLES = ["Figure", "Terminal", "Baseline", "Ratio", "Baseline is"];

/** @typedef {import("../bench/row").Row} Row */

const modules = await createServer({
  configFile: false,
  root: ROOT,
  appType: "custom",
  define: { __LOCAL_WORLD__: "true" },
  optimizeDeps: { noDiscovery: true },
  server: { middlewareMode: true, ws: false, watch: null },
});
/** @type {Map<string, Row[]>} */
const rows = new Map();
for (const file of readdirSync(join(ROOT, "bench")).filter((name) => name.endsWith(".ts"))) {
  const { row } = await modules.ssrLoadModule(`/bench/${file}`);
  if (row) rows.set(basename(file, ".ts"), [row].flat());
}

const wanted = process.argv.slice(2);
const unknown = wanted.filter((name) => !rows.has(name));
if (unknown.length > 0) {
  console.error(`No row '${unknown.join("', '")}'. There are: ${[...rows.keys()].join(", ")}`);
  process.exitCode = 1;
} else {
  console.log(table(await measure(wanted.length > 0 ? wanted : [...rows.keys()])));
}
await modules.close();

/** @param {string[]} names */
async function measure(names) {
  const lines = [];
  for (const [at, name] of names.entries()) {
    if (process.stderr.isTTY) process.stderr.write(`\r\x1b[K${at + 1} of ${names.length}: ${name} …`);
    for (const row of rows.get(name) ?? []) lines.push(await lineOf(row));
  }
  if (process.stderr.isTTY) process.stderr.write("\r\x1b[K");
  return lines;
}

/** @param {Row} row */
async function lineOf({ name, unit, against, measure }) {
  try {
    const { value, baseline } = await measure();
    return [name, text(value, unit), text(baseline, unit), `${(value / baseline).toFixed(2)} ×`, against];
  } catch (error) {
    process.exitCode = 1;
    return [name, "failed", "", "", String(error)];
  }
}

/**
 * @param {number} value
 * @param {string} unit
 */
function text(value, unit) {
  return `${value < 10 ? value.toFixed(2) : Math.round(value)} ${unit}`;
}

/** @param {string[][]} lines */
function table(lines) {
  const all = [TITLES, ...lines];
  const widths = TITLES.map((_, column) => Math.max(...all.map((line) => line[column]?.length ?? 0)));
  const isNumber = (/** @type {number} */ column) => column > 0 && column < TITLES.length - 1;
  return all
    .map((line) =>
      line
        .map((cell, column) => cell[isNumber(column) ? "padStart" : "padEnd"](widths[column] ?? 0))
        .join("  ")
        .trimEnd(),
    )
    .join("\n");
}
