import { readFileSync } from "node:fs";

/** The settings of the simulated Electron. The script that starts the program chooses them and finds the browser. */
export interface ShellSettings {
  chromium: string;
  headless?: boolean;
  /** True if windows show a menu bar and message boxes, as in the real Electron. Default: true unless headless. */
  decorated?: boolean;
  /** True if the browser opens its debugging port, through which tests control the page. */
  debugPort?: boolean;
  /** The base64 key of the encrypted storage in a test. Default: there is no encrypted storage. */
  secureKey?: string;
  /** The contents of the page's local storage before its first start. */
  storage?: Record<string, unknown>;
  /** How many ms the main process and the page are ahead of the real time. */
  clockOffset?: number;
}

export const SETTINGS: ShellSettings = JSON.parse(process.env.KESTROVA_SHELL ?? '{"chromium":"chromium"}');
export const IS_DECORATED = SETTINGS.decorated ?? !SETTINGS.headless;
// Remove the settings from the environment, so that child processes can't read them. They can contain the key of the
// encrypted storage.
delete process.env.KESTROVA_SHELL;

const { KESTROVA_WORLD_PORT, KESTROVA_WORLD_CA, KESTROVA_WORLD_SPKI } = process.env;

/** The port to which all names that end in `.test` lead, and the only certificate that is accepted there. */
export const WORLD = KESTROVA_WORLD_PORT
  ? {
      port: Number(KESTROVA_WORLD_PORT),
      ca: readFileSync(KESTROVA_WORLD_CA ?? "", "utf8"),
      spkiHash: KESTROVA_WORLD_SPKI ?? "",
    }
  : undefined;
