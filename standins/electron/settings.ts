import { readFileSync } from "node:fs";

/** How the program's starter wants the shell; the starter also found the browser. */
export interface ShellSettings {
  chromium: string;
  headless?: boolean;
  /** Whether windows show what a system adds to their page, menu bar and message boxes; by default on a screen. */
  decorated?: boolean;
  /** Opens the browser's debugging port, by which a test drives the page. */
  debugPort?: boolean;
  /** Base64 key of a secure storage for one test; without it the shell has none, as no key store stands behind it. */
  secureKey?: string;
  /** What the page's local storage holds before its first start. */
  storage?: Record<string, unknown>;
  /** ms by which host and page are ahead of the real time. */
  clockOffset?: number;
}

export const SETTINGS: ShellSettings = JSON.parse(process.env.KESTROVA_SHELL ?? '{"chromium":"chromium"}');
export const IS_DECORATED = SETTINGS.decorated ?? !SETTINGS.headless;
// The host's children need not know, least of all the key.
delete process.env.KESTROVA_SHELL;

const { KESTROVA_WORLD_PORT, KESTROVA_WORLD_CA, KESTROVA_WORLD_SPKI } = process.env;

/** Where the names that end in `.test` lead, and the one certificate that is trusted there. */
export const WORLD = KESTROVA_WORLD_PORT
  ? {
      port: Number(KESTROVA_WORLD_PORT),
      ca: readFileSync(KESTROVA_WORLD_CA ?? "", "utf8"),
      spkiHash: KESTROVA_WORLD_SPKI ?? "",
    }
  : undefined;
