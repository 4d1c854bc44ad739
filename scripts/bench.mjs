// `npm run bench`: prints a table of measurements, each with a baseline from the same run. Names select rows, for
// example `npm run bench -- start memory`.
import { needChromium } from "./browsers.mjs";
import { build } from "./build.mjs";
import { runNode } from "./children.mjs";
import { installPackages } from "./install-packages.mjs";

installPackages();
needChromium();
await build();
process.exitCode = (await runNode(["scripts/bench-table.mjs", ...process.argv.slice(2)])) ?? 1;
