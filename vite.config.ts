import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { notices } from "./scripts/notices.mjs";

const localWorld = process.env.KESTROVA_PACKAGE !== "1";

export default defineConfig({
  root: "page",
  base: "./",
  plugins: [react(), notices()],
  define: { __LOCAL_WORLD__: String(localWorld) },
  build: {
    outDir: "../dist",
    emptyOutDir: true,
    target: "chrome140",
    chunkSizeWarningLimit: 4000,
    modulePreload: false,
  },
  server: { host: "127.0.0.1", port: 5173, strictPort: true },
});
