import { rmSync } from "node:fs";
import { join } from "node:path";
import { needChromium } from "../scripts/browsers.mjs";
import { build } from "../scripts/build.mjs";

/** Builds the program before the tests, because the tests run the built files. */
export default async function setUp(): Promise<void> {
  rmSync(join(import.meta.dirname, "failures"), { recursive: true, force: true });
  needChromium();
  await build();
}
