import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { messageOf } from "../log/message-of";
import { cmpVersion, isVersionText, NO_VERSION } from "./version-text";

const FILE = ".highwater";

/** The highest bridge version that ever ran here; it tells whether a start falls behind it. */
export function readLastRunVersion(root: string | null): string {
  try {
    const text = readFileSync(join(root ?? "", FILE), "utf8").trim();
    return root && isVersionText(text) ? text : NO_VERSION;
  } catch {
    return NO_VERSION;
  }
}

/** Only ever rises. */
export function noteRunVersion(root: string | null, version: string, log: (line: string) => void): void {
  const before = readLastRunVersion(root);
  if (!root || cmpVersion(version, before) <= 0) return;
  try {
    mkdirSync(root, { recursive: true });
    writeFileSync(join(root, FILE), version);
    log(`highwater set → v${version} (war v${before})`);
  } catch (failure) {
    console.warn(`[bridge-updater] recordRunningVersion failed: ${messageOf(failure)}`);
  }
}
