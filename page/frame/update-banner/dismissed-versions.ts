import { readJson, writeText } from "../../state/storage/local-storage";

const KEY = "brantel-terminal-dismissed-update-versions";

/** Versions of the terminal that the user doesn't want to hear of any more. */
export function loadDismissedUpdateVersions(): ReadonlySet<string> {
  const stored = readJson(KEY);
  return new Set(Array.isArray(stored) ? stored.filter((version) => typeof version === "string") : []);
}

export const saveDismissedUpdateVersions = (versions: ReadonlySet<string>): void =>
  void writeText(KEY, JSON.stringify([...versions]));
