import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { needChromium } from "../scripts/browsers.mjs";
import { startShell } from "../scripts/shell.mjs";

const PROGRAM = `
const { app, BrowserWindow } = require("electron");
app.setPath("userData", __dirname);
app.requestSingleInstanceLock();
app.on("ready", () => new BrowserWindow({ width: 1480, height: 900 }).loadFile(__dirname + "/index.html"));
`;

/** All rounds share this folder, so only the first round has to create the browser's profile. */
const folder = mkdtempSync(join(tmpdir(), "kestrova-bare-"));
writeFileSync(join(folder, "main.cjs"), PROGRAM);
writeFileSync(join(folder, "index.html"), "<main>Ready</main>");
process.once("exit", () => rmSync(folder, { recursive: true, force: true }));

/**
 * Runs `measure` while a program is running that only opens an empty window. The terminal can't start faster or use
 * less memory than this program.
 */
export async function withBareWindow<T>(measure: (host: number) => T): Promise<T> {
  const { host, shell, ended } = startShell(
    { chromium: needChromium(), headless: true, debugPort: true },
    { program: join(folder, "main.cjs") },
  );
  try {
    await shell.untilShown("main");
    return measure(host.pid ?? 0);
  } finally {
    await shell.quit();
    await ended;
  }
}
