import { defineConfig } from "vitest/config";

const define = { __LOCAL_WORLD__: "true" };
const electron = new URL("./standins/electron/unit.ts", import.meta.url).pathname;

export default defineConfig({
  test: {
    projects: [
      {
        define,
        test: { name: "page", environment: "happy-dom", include: ["page/**/*.test.{ts,tsx}"], restoreMocks: true },
      },
      {
        define,
        // Outside the program there is no shell: host modules get a bare one with a data folder of its own.
        resolve: { alias: { electron } },
        test: {
          name: "host",
          include: ["src/**/*.test.ts", "standins/**/*.test.ts", "scripts/**/*.test.ts"],
          restoreMocks: true,
        },
      },
      {
        define,
        test: {
          name: "e2e",
          include: ["e2e/**/*.test.ts"],
          testTimeout: 30_000,
          hookTimeout: 30_000,
          fileParallelism: true,
          maxWorkers: 4,
        },
      },
    ],
  },
});
