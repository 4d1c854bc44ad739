// Builds what has changed since the last build: the page with Vite, and the main process, the preload script and the
// stand-ins with Rolldown.
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

export const ROOT = fileURLToPath(new URL("..", import.meta.url));

const HOST_ENTRIES = {
  "main/index": "src/main/index.ts",
  "page-api/shell": "src/page-api/shell.ts",
};
const STANDIN_ENTRIES = {
  "standins/world": "standins/world.ts",
  "standins/electron": "standins/electron/index.ts",
  "standins/bridge": "standins/bridge/packed.ts",
};

/** Each bundle is rebuilt if the size or the time of one of its source files has changed. */
const BUNDLES = [
  { name: "page", sources: ["page", "src/page-api"], build: buildPage },
  { name: "host", sources: ["src"], build: () => buildNode(HOST_ENTRIES) },
  { name: "standins", sources: ["standins", "src"], build: () => buildNode(STANDIN_ENTRIES), localOnly: true },
];

/** @param {{ packaged?: boolean }} [options] */
export async function build({ packaged = false } = {}) {
  process.env.KESTROVA_PACKAGE = packaged ? "1" : "";
  mkdirSync(join(ROOT, "out"), { recursive: true });
  const wanted = BUNDLES.filter((bundle) => !(packaged && bundle.localOnly));
  await Promise.all(
    wanted.map(async ({ name, sources, build }) => {
      const stampFile = join(ROOT, "out", `.${name}.stamp`);
      const stamp = fingerprint([...sources, "vite.config.ts", "scripts/build.mjs", "package-lock.json"], packaged);
      if (existsSync(stampFile) && readFileSync(stampFile, "utf8") === stamp) return;
      await build();
      writeFileSync(stampFile, stamp);
    }),
  );
}

async function buildPage() {
  // Set the mode, because a test runner may have set another one, and the page would then contain React's development
  // build.
  process.env.NODE_ENV = "production";
  const vite = await import("vite");
  await vite.build({ configFile: join(ROOT, "vite.config.ts"), logLevel: "warn" });
}

/** @param {Record<string, string>} entries */
async function buildNode(entries) {
  const { rolldown } = await import("rolldown");
  for (const [name, file] of Object.entries(entries)) {
    const bundle = await rolldown({
      input: join(ROOT, file),
      platform: "node",
      external: ["electron", "electron-updater", "playwright-core", "bufferutil", "utf-8-validate"],
      transform: { define: { __LOCAL_WORLD__: String(process.env.KESTROVA_PACKAGE !== "1") } },
      logLevel: "warn",
    });
    await bundle.write({ file: join(ROOT, "out", `${name}.cjs`), format: "cjs", codeSplitting: false });
    await bundle.close();
  }
}

/**
 * @param {string[]} paths
 * @param {boolean} packaged
 */
function fingerprint(paths, packaged) {
  const hash = createHash("sha256").update(String(packaged));
  /** @param {string} path */
  const add = (path) => {
    const stats = statSync(path, { throwIfNoEntry: false });
    if (!stats) return;
    if (stats.isDirectory()) for (const entry of readdirSync(path).sort()) add(join(path, entry));
    else if (!/\.test\.tsx?$/.test(path)) hash.update(`${path}:${stats.size}:${stats.mtimeMs};`);
  };
  for (const path of paths) add(join(ROOT, path));
  return hash.digest("hex");
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await build({ packaged: process.argv.includes("--packaged") });
}
