// Builds the installer for this system into release/. This downloads the Electron binary, so it needs access to the
// internet.
import { join } from "node:path";
import { build as pack } from "electron-builder";
import { build, ROOT } from "./build.mjs";
import { missingBridge } from "./missing-bridge.mjs";

const missing = missingBridge(ROOT, process.platform);
if (missing) {
  console.error(missing);
  process.exitCode = 1;
} else {
  await build({ packaged: true });
  await pack({ projectDir: ROOT, config: join(ROOT, "electron-builder.json"), publish: "never" });
}
