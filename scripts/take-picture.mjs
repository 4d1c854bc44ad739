// `npm start -- --picture FILE`: saves a picture of the terminal as the demo user would see it now. Fails if the window
// isn't completely loaded in time.
import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { needChromium } from "./browsers.mjs";
import { KNOWS_TERMINAL, startShell } from "./shell.mjs";

/**
 * The page's stored data of a user who has chosen an account for gold, so that the order ticket doesn't ask for one.
 */
const TRADES_GOLD = { "brantel-trade-wahl-v1": { trade: { XAUUSD: "mt5-1" } } };

/**
 * @param {string} file
 * @param {NodeJS.ProcessEnv} env
 */
export async function takePicture(file, env) {
  const storage = { ...KNOWS_TERMINAL, ...TRADES_GOLD };
  const { shell, ended } = startShell({ chromium: needChromium(), headless: true, decorated: true, storage }, { env });
  try {
    writeFileSync(file, Buffer.from(await shell.picture(`(${missingParts})()`), "base64"));
  } finally {
    await shell.quit().catch(() => {});
    await ended;
  }
  console.log(`The window as it is now: ${file}`);
}

/**
 * Copies the demo user's folder, so that taking a picture changes nothing in it. For example, the user must still see
 * the tour.
 * @param {string} home
 */
export function copyHome(home) {
  const folder = mkdtempSync(join(tmpdir(), "kestrova-"));
  const isKept = (/** @type {string} */ path) => !/Cache|Singleton/.test(basename(path));
  try {
    if (existsSync(home)) cpSync(home, folder, { recursive: true, filter: isKept });
  } catch {
    // A running terminal has changed the folder during the copy. Use an empty folder, so the picture shows a new user's
    // terminal.
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder);
  }
  return folder;
}

/**
 * Returns the names of the parts that the window still lacks, or an empty string if the window is complete. The
 * function is sent to the page as text, so it can't use anything outside itself.
 */
function missingParts() {
  const all = (/** @type {string} */ selector) => [...document.querySelectorAll(selector)];
  const hasPrice = (/** @type {Element} */ part) => /\d\.\d/.test(part.textContent);

  /**
   * Returns true if the chart shows candles. Only candles have several coloured pixels above each other, because lines
   * are thinner and the grid is grey.
   * @param {Element} chart
   */
  const hasCandles = (chart) => {
    const canvas = chart.querySelector("canvas");
    if (!canvas?.width || !canvas.height) return false;
    const { width, height } = canvas;
    const { data = [] } = canvas.getContext("2d")?.getImageData(0, 0, width, height) ?? {};
    const isColoured = (/** @type {number} */ pixel) => {
      const [red = 0, green = 0, blue = 0] = data.slice(pixel * 4, pixel * 4 + 3);
      return Math.max(red, green, blue) - Math.min(red, green, blue) > 60;
    };
    let candles = 0;
    for (let x = 0; x < width; x++) {
      let run = 0;
      for (let y = 0; y < height && run < 4; y++) run = isColoured(y * width + x) ? run + 1 : 0;
      if (run === 4) candles++;
    }
    return candles > 20;
  };

  const charts = all("[data-tagebuch-symbol]");
  // Skip rows with an icon, because the icon says that the symbol has no price.
  const rows = all("tr:has([data-symbol])").filter((row) => !row.querySelector("[role=img]"));
  const missing = {
    workspace: all("main [role=tab]").length === 0,
    "status bar": !all("footer").some(hasPrice),
    prices: !rows.every(hasPrice),
    candles: charts.length > 0 && !charts.some(hasCandles),
    "what still loads": all('[aria-busy=true], [class*="spinner"]').length > 0,
  };
  return Object.entries(missing)
    .filter(([, isMissing]) => isMissing)
    .map(([name]) => name)
    .join(", ");
}
