import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { notices } from "./scripts/notices.mjs";

const localWorld = process.env.KESTROVA_PACKAGE !== "1";

export default defineConfig({
  root: "page",
  base: "./",
  plugins: [react(), notices()],
  // As texts the dictionaries are read twice as fast as code.
  json: { stringify: true },
  define: { __LOCAL_WORLD__: String(localWorld) },
  build: {
    outDir: "../dist",
    emptyOutDir: true,
    target: "chrome140",
    chunkSizeWarningLimit: 4000,
    modulePreload: false,
    // Each small file costs the first picture a trip to the host, and a piece's code would wait for its styles.
    cssCodeSplit: false,
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: [
            // The browser compiles files beside each other.
            { name: "libraries", test: /node_modules/, tags: ["$initial"], priority: 2 },
            { name: "start", tags: ["$initial"], priority: 1 },
            { name: "kit", test: /lightweight-charts|fancy-canvas/, priority: 3 },
            // One file: several would import each other, and a class could run before the one that it extends.
            { name: "shared", minShareCount: 2 },
          ],
        },
      },
    },
  },
  server: { host: "127.0.0.1", port: 5173, strictPort: true },
});
