// Finds the program that can show the terminal's window: the Electron binary, or else an installed Chromium.
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

export const ELECTRON = fileURLToPath(new URL("../node_modules/electron", import.meta.url));
const EXTENSION = process.platform === "win32" ? ".exe" : "";

const CHROMIUM_NAMES = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "chrome", "msedge"];
/** The usual places of Chromium on systems that don't add it to the PATH. */
const CHROMIUM_PLACES = [
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  join(process.env.LOCALAPPDATA ?? "", "Chromium/Application/chrome.exe"),
  join(process.env.LOCALAPPDATA ?? "", "Google/Chrome/Application/chrome.exe"),
  join(process.env.PROGRAMFILES ?? "", "Google/Chrome/Application/chrome.exe"),
  join(process.env["PROGRAMFILES(X86)"] ?? "", "Microsoft/Edge/Application/msedge.exe"),
];

export function findElectron() {
  // The package writes this file after the binary. Without the file, the binary may be incomplete.
  const named = join(ELECTRON, "path.txt");
  const program = existsSync(named) ? readFileSync(named, "utf8") : undefined;
  const places = [
    process.env.ELECTRON_OVERRIDE_DIST_PATH &&
      join(process.env.ELECTRON_OVERRIDE_DIST_PATH, program ?? `electron${EXTENSION}`),
    program && join(ELECTRON, "dist", program),
  ];
  const binary = places.find((path) => path && existsSync(path));
  return binary ?? findOnPath(["electron"]);
}

/**
 * Returns the path of Chromium. If it is missing, installs it where this is possible without asking the user.
 * `KESTROVA_CHROMIUM` can name a browser in another place.
 */
export function needChromium() {
  const found = findChromium();
  if (found) return found;
  if (existsSync("/usr/bin/apt-get") && process.getuid?.() === 0) {
    console.log("Installing Chromium …");
    /** @param {string[]} args */
    const apt = (...args) =>
      spawnSync("apt-get", args, {
        stdio: ["ignore", "ignore", "inherit"],
        env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
      });
    apt("update", "-qq");
    apt("install", "-y", "-qq", "chromium");
  }
  const installed = findChromium();
  if (installed) return installed;
  throw new Error(
    `Chromium is missing. This installs it: ${INSTALL[process.platform] ?? "sudo apt-get install chromium"}`,
  );
}

/** @type {Partial<Record<NodeJS.Platform, string>>} */
const INSTALL = { darwin: "brew install --cask google-chrome", win32: "winget install Hibbiki.Chromium" };

function findChromium() {
  return (
    process.env.KESTROVA_CHROMIUM || findOnPath(CHROMIUM_NAMES) || CHROMIUM_PLACES.find((place) => existsSync(place))
  );
}

/** @param {string[]} names */
function findOnPath(names) {
  const folders = (process.env.PATH ?? "").split(delimiter).filter((folder) => !folder.includes("node_modules"));
  return names
    .flatMap((name) => folders.map((folder) => join(folder, name + EXTENSION)))
    .find((path) => existsSync(path));
}
