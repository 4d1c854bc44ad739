// Builds the installer for this system into release/. Fetches the Electron binary, so it needs a machine that can.
// The bridge program that ships with the terminal lies in bridge/<win|mac|linux>, with its version.json.
import { join } from "node:path";
import { build as pack } from "electron-builder";
import { build, ROOT } from "./build.mjs";

await build({ packaged: true });
await pack({ projectDir: ROOT, config: join(ROOT, "electron-builder.json"), publish: "never" });
