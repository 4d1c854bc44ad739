import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { build } from "vite";
import type { Row } from "./row";

const ROOT = join(import.meta.dirname, "..");

export const row: Row = {
  name: "Page bundle, compressed",
  unit: "kB",
  against: "an empty React page",
  async measure() {
    const dist = join(ROOT, "dist");
    const built = readdirSync(dist, { recursive: true, encoding: "utf8" }).filter((file) => /\.(js|css)$/.test(file));
    const value = built.reduce((sum, file) => sum + kilobytes(readFileSync(join(dist, file))), 0);
    return { value, baseline: await emptyPage() };
  },
};

async function emptyPage(): Promise<number> {
  const source = 'import { createRoot } from "react-dom/client"; createRoot(document.body).render(null);';
  const result = await build({
    configFile: false,
    root: ROOT,
    logLevel: "error",
    // Build for production, whatever mode the benchmark itself runs in.
    define: { "process.env.NODE_ENV": '"production"' },
    plugins: [
      {
        name: "entry",
        resolveId: (id) => (id === "entry" ? id : null),
        load: (id) => (id === "entry" ? source : null),
      },
    ],
    build: { write: false, rolldownOptions: { input: "entry" } },
  });
  const files = [result].flat().flatMap((built) => ("output" in built ? built.output : []));
  return files.reduce((sum, file) => sum + kilobytes(file.type === "chunk" ? file.code : file.source), 0);
}

const kilobytes = (content: string | Uint8Array) => gzipSync(content).length / 1000;
