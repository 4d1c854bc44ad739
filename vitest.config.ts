import { defineConfig } from "vitest/config";

// Each project takes a copy: vitest empties the one it is given.
const define = { __LOCAL_WORLD__: "true" };
const electron = new URL("./standins/electron/unit.ts", import.meta.url).pathname;

export default defineConfig({
  test: {
    projects: [
      {
        define: { ...define },
        test: { name: "page", environment: "happy-dom", include: ["page/**/*.test.{ts,tsx}"], restoreMocks: true },
      },
      {
        define: { ...define },
        // Outside the program there is no shell: host modules get a bare one with a data folder of its own.
        resolve: { alias: { electron } },
        test: {
          name: "host",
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
          testTimeout: 30_000,
          hookTimeout: 30_000,
          expect: { poll: { timeout: 10_000, interval: 20 } },
          maxWorkers: 4,
        },
      },
    ],
  },
});
