// Collects the licences of everything in the installer: the modules in the page's bundle and the main process's
// packages.
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const TEXTS = /^(licen[cs]e|copying|notice)/i;

/**
 * Writes `notices.txt` next to the built page.
 * @returns {import("vite").Plugin}
 */
export function notices() {
  return {
    name: "notices",
    apply: "build",
    generateBundle(_options, bundle) {
      const modules = Object.values(bundle).flatMap((part) => (part.type === "chunk" ? part.moduleIds : []));
      const bundled = modules.flatMap((id) => packageOf(id) ?? []);
      const source = [...new Set([...bundled, ...hostPackages()])]
        .map(noticeOf)
        .sort()
        .join(`\n${"-".repeat(80)}\n\n`);
      this.emitFile({ type: "asset", fileName: "notices.txt", source });
    },
  };
}

/**
 * Returns the folder of the package that a module belongs to, relative to the project's folder.
 * @param {string} module
 */
export function packageOf(module) {
  return /node_modules\/(?:.*\/node_modules\/)?(?:@[^/]+\/)?[^/]+/.exec(module.replaceAll("\\", "/"))?.[0];
}

/** Returns the packages that the installer contains in addition to the bundles. */
function hostPackages() {
  /** @type {Record<string, { dev?: boolean, devOptional?: boolean }>} */
  const packages = JSON.parse(readFileSync(join(ROOT, "package-lock.json"), "utf8")).packages;
  return Object.entries(packages)
    .filter(([path, { dev, devOptional }]) => path && !dev && !devOptional)
    .map(([path]) => path);
}

/**
 * @param {string} path
 * @returns {string}
 */
export function noticeOf(path) {
  const folder = join(ROOT, path);
  const { name, version, license, author } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
  const files = existsSync(folder) ? readdirSync(folder).filter((file) => TEXTS.test(file)) : [];
  const texts = files.map((file) => readFileSync(join(folder, file), "utf8").trim());
  // Some packages have no licence file, so use the name of the licence in their package.json.
  const named = `${license ?? "unknown licence"}${author ? `, © ${author.name ?? author}` : ""}`;
  return `${name} ${version}\n\n${texts.join("\n\n") || named}\n`;
}
