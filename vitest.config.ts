import { availableParallelism } from "node:os";
import { fileURLToPath } from "node:url";
import { defineConfig } from "vitest/config";

// Most build machines have UTC, where a day that begins at the wrong midnight goes unseen.
process.env.TZ = "America/New_York";

// Each project takes a copy: vitest empties the one it is given.
const define = { __LOCAL_WORLD__: "true" };
const electron = fileURLToPath(new URL("./standins/electron/unit.ts", import.meta.url));

/** They only say when a test hangs: a machine may be busy with other things, and some tests take a second on a quiet one. */
const LIMITS = {
  setupFiles: "scripts/patient-waits.ts",
  testTimeout: 300_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 60_000, interval: 20 } },
};

export default defineConfig({
  test: {
    // A lone worker would load all files of the page into the same page.
    maxWorkers: Math.max(2, availableParallelism() - 1),
    projects: [
      {
        define: { ...define },
        test: {
          name: "page",
          environment: "happy-dom",
          // Every file has a page of its own, more than twice as fast as with a process of its own.
          pool: "vmThreads",
          ...LIMITS,
          include: ["page/**/*.test.{ts,tsx}"],
          restoreMocks: true,
        },
      },
      {
        define: { ...define },
        // Outside the program there is no shell: host modules get a bare one with a data folder of its own.
        resolve: { alias: { electron } },
        test: {
          name: "host",
          pool: "threads",
          ...LIMITS,
          include: ["src/**/*.test.ts", "standins/**/*.test.ts", "scripts/**/*.test.ts"],
          restoreMocks: true,
        },
      },
      {
        define: { ...define },
        test: {
          name: "e2e",
          include: ["e2e/**/*.test.ts"],
          globalSetup: "e2e/set-up.ts",
          // Each file starts its own programs and worlds, so the files may share what they load.
          isolate: false,
          ...LIMITS,
          maxWorkers: "75%",
          // After the others, as it has its own number of workers.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
