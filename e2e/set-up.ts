import { rmSync } from "node:fs";
import { join } from "node:path";
import { needChromium } from "../scripts/browsers.mjs";
import { build } from "../scripts/build.mjs";

/** The tests drive the built program, so it must be what the sources say. */
export default async function setUp(): Promise<void> {
  rmSync(join(import.meta.dirname, "failures"), { recursive: true, force: true });
  needChromium();
  await build();
}
