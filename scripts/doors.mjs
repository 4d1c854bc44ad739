// Holds the doors of the house shut: which room may import from which. Prints every import that breaks a rule.
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join, posix, sep } from "node:path";
import { fileURLToPath } from "node:url";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const PANEL_ROOMS = ["chart", "watchlist", "trading", "positions", "indicators", "analytics", "info"].map(
  (room) => `page/${room}`,
);

/**
 * Room -> the other rooms whose modules it may import.
 * @type {Record<string, string[]>}
 */
const OPEN = {
  "page/ui": [],
  "page/texts": [],
  "page/state": ["page/ui", "page/texts", "src/page-api"],
  "page/feeds": ["page/ui", "page/texts", "page/state", "src/page-api"],
  "page/controls": ["page/ui", "page/texts", "page/state", "src/page-api"],
  "page/frame": ["page/ui", "page/texts", "page/state", "page/feeds", "page/controls", "src/page-api", ...PANEL_ROOMS],
  "src/page-api": [],
  "src/main": ["src/page-api"],
  standins: ["src/page-api"],
};
OPEN["page/chart"] = ["page/ui", "page/texts", "page/state", "page/feeds", "page/controls", "src/page-api"];
for (const room of PANEL_ROOMS.filter((each) => each !== "page/chart"))
  OPEN[room] = ["page/ui", "page/texts", "page/state", "page/feeds", "page/controls", "src/page-api", ...PANEL_ROOMS];

const roomOf = (/** @type {string} */ file) => Object.keys(OPEN).find((room) => file.startsWith(`${room}/`));

const sources = ["page", "src", "standins"]
  .flatMap((top) => readdirSync(join(ROOT, top), { recursive: true, encoding: "utf8" }).map((path) => `${top}/${path}`))
  .map((path) => path.replaceAll(sep, "/"))
  .filter((path) => /\.tsx?$/.test(path) && !/\.test\.tsx?$/.test(path));

const faults = [];
for (const file of sources) {
  const room = roomOf(file);
  if (room === "page/state" && file.endsWith(".tsx")) faults.push(`${file}: page/state holds no components`);
  for (const [, target = ""] of readFileSync(join(ROOT, file), "utf8").matchAll(
    /(?:from|import)\s*\(?\s*"(\.[^"]+)"/g,
  )) {
    const path = posix.join(posix.dirname(file), target);
    const other = roomOf(`${path}/`);
    if (!room || !other || other === room) continue;
    if (!OPEN[room]?.includes(other)) faults.push(`${file}: ${room} may not import from ${other} (${target})`);
    // A panel's component is reached through a registry, so that panels can change without each other.
    else if (PANEL_ROOMS.includes(room) && PANEL_ROOMS.includes(other) && existsSync(join(ROOT, `${path}.tsx`)))
      faults.push(`${file}: ${room} may not import a component of ${other} (${target})`);
  }
}
for (const fault of faults) console.error(fault);
process.exitCode = faults.length > 0 ? 1 : 0;
