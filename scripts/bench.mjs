// `npm run bench`: one table of figures, each beside a baseline from the same run. Names choose rows: `-- start memory`.
import { needChromium } from "./browsers.mjs";
import { build } from "./build.mjs";
import { runNode } from "./children.mjs";
import { installPackages } from "./install-packages.mjs";

installPackages();
needChromium();
await build();
process.exitCode = (await runNode(["scripts/bench-table.mjs", ...process.argv.slice(2)])) ?? 1;
