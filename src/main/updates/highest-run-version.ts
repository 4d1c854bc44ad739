import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { messageOf } from "../log/message-of";
import { cmpVersion, isVersionText, NO_VERSION } from "./version-text";

const FILE = ".highwater";

/**
 * Returns the highest bridge version that has ever run on this computer. A start with a lower version is a downgrade.
 */
export function readLastRunVersion(root: string | null): string {
  try {
    const text = readFileSync(join(root ?? "", FILE), "utf8").trim();
    return root && isVersionText(text) ? text : NO_VERSION;
  } catch {
    return NO_VERSION;
  }
}

/** Stores the version if it is higher than the stored one. */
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
