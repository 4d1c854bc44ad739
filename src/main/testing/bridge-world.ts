import { mkdtempSync, rmSync } from "node:fs";
import type { RequestListener } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { BridgeUpdater } from "../updates/bridge-updater";
import { BridgeVersions } from "../updates/bridge-versions";
import { loopbackNet } from "./loopback-net";

export function tempFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "kestrova-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

interface TestFeed {
  hosts: readonly string[];
  publicKey: string;
  request: (...exchange: Parameters<RequestListener>) => unknown;
  publishBridge(release: { version: string }): void;
}

/** Creates a data folder, a local update feed, and a bridge updater that uses both. */
export async function bridgeWorld<Feed extends TestFeed>(createFeed: (options: { dataDir: string }) => Feed) {
  const folder = tempFolder();
  const feed = createFeed({ dataDir: folder });
  vi.stubEnv("KESTROVA_LOCAL_UPDATE_KEY", feed.publicKey);
  const send = await loopbackNet((request, response) => void feed.request(request, response));
  const lines: string[] = [];
  const runKey = { version: vi.fn(async (): Promise<string | null> => null), pointTo: vi.fn(async () => {}) };
  const root = join(folder, "bridge");
  const versions = new BridgeVersions({
    managedRoot: () => root,
    seedDir: () => join(folder, "seed"),
    runKey,
    log: (line) => lines.push(line),
  });
  const base = `https://${feed.hosts[0]}/`;
  const updater = new BridgeUpdater(versions, send, () => base);
  /** Publishes a version and runs one update cycle. */
  const update = async (version: string, more = {}) => {
    feed.publishBridge({ version, ...more });
    await updater.runCycle("manual");
    return updater.getUpdateStatus();
  };
  return { folder, root, feed, send, base, versions, runKey, lines, updater, update };
}
