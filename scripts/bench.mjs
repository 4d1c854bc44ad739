// `npm run bench`: one table of figures, each beside a baseline from the same run. Every file in `bench` with a `row` adds a line, or several.
import { readdirSync } from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { needChromium } from "./browsers.mjs";
import { build } from "./build.mjs";
import { installPackages } from "./packages.mjs";

const ROOT = fileURLToPath(new URL("..", import.meta.url));

installPackages();
needChromium();
await build();

const { createServer } = await import("vite");
const modules = await createServer({
  configFile: false,
  root: ROOT,
  appType: "custom",
  define: { __LOCAL_WORLD__: "true" },
  optimizeDeps: { noDiscovery: true },
  server: { middlewareMode: true, ws: false, watch: null },
});

const wanted = process.argv.slice(2);
const files = readdirSync(join(ROOT, "bench")).filter((file) => /^[\w-]+\.ts$/.test(file));
/** @type {string[][]} */
const table = [];
for (const file of files) {
  if (wanted.length > 0 && !wanted.includes(basename(file, ".ts"))) continue;
  /** @type {{ row?: import("../bench/row").Row | import("../bench/row").Row[] }} */
  const { row = [] } = await modules.ssrLoadModule(`/bench/${file}`);
  for (const { name, unit, against, measure } of [row].flat()) {
    const { value, baseline } = await measure();
    table.push([name, text(value, unit), text(baseline, unit), `${(value / baseline).toFixed(2)} ×`, against]);
  }
}
await modules.close();

const titles = ["Figure", "Terminal", "Baseline", "Ratio", "Baseline is"];
const widths = titles.map((title, column) => Math.max(title.length, ...table.map((line) => line[column]?.length ?? 0)));
for (const line of [titles, ...table])
  console.log(line.map((cell, column) => cell.padEnd(widths[column] ?? 0)).join("  "));

/**
 * @param {number} value
 * @param {string} unit
 */
function text(value, unit) {
  return `${value < 10 ? value.toFixed(2) : Math.round(value)} ${unit}`;
}
