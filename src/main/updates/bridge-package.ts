import { execFileSync } from "node:child_process";
import { chmodSync, copyFileSync, mkdirSync, renameSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { discard, patiently } from "../patient-files";
import type { BridgeArtifact } from "./bridge-manifest";
import type { BridgeVersions } from "./bridge-versions";
import { type SignedEnvelope, sha256File } from "./manifest-verify";

/** Throws an error unless the file has the size and the hash that the signed manifest contains. */
export async function checkPackage(path: string, { size, sha256 }: BridgeArtifact): Promise<void> {
  if (statSync(path).size !== size) throw new Error("size_mismatch_after_download");
  if ((await sha256File(path)) !== sha256) throw new Error("sha256_mismatch");
}

export interface CheckedPackage {
  version: string;
  partFile: string;
  artifact: BridgeArtifact;
  protocol: unknown;
  outer: SignedEnvelope;
}

/**
 * Installs a checked package as a new version. The version is built in the staging folder and then renamed, so that an
 * interrupted install never looks like a complete version.
 */
export async function install(
  { version, partFile, artifact, protocol, outer }: CheckedPackage,
  versions: Pick<BridgeVersions, "managedRoot" | "stagingDir" | "binaryName">,
): Promise<void> {
  const root = versions.managedRoot();
  const staging = versions.stagingDir();
  if (!root || !staging) throw new Error("no_managed_root");
  const folder = join(staging, `${version}.partdir`);
  await discard(folder);
  mkdirSync(folder, { recursive: true });

  if (typeof outer?.payload !== "string" || typeof outer.signature !== "string") {
    throw new Error("missing_signed_manifest_for_install");
  }
  const { payload, signature } = outer;
  writeFileSync(join(folder, "manifest.sig.json"), JSON.stringify({ payload, signature, algorithm: "ed25519" }));
  const binary = join(folder, versions.binaryName());
  await patiently(() => move(partFile, binary));
  makeRunnable(binary);
  const sha256 = artifact.sha256;
  const record = { version, protocol: typeof protocol === "number" ? protocol : null, sha256, installedAt: Date.now() };
  writeFileSync(join(folder, "version.json"), JSON.stringify(record, null, 2));

  await discard(join(root, version));
  await patiently(() => renameSync(folder, join(root, version)));
  attempt(() => writeFileSync(join(root, "active.json"), JSON.stringify({ version, updatedAt: Date.now() }, null, 2)));
}

/**
 * Moves a file. A rename doesn't work between two disks, so the file is copied in that case. The caller deletes the
 * original.
 */
function move(from: string, to: string): void {
  try {
    renameSync(from, to);
  } catch {
    copyFileSync(from, to);
  }
}

function makeRunnable(binary: string): void {
  if (process.platform === "win32") return;
  attempt(() => chmodSync(binary, 0o755));
  if (process.platform !== "darwin") return;
  // macOS refuses to start a program that is still marked as a download.
  attempt(() => execFileSync("xattr", ["-d", "com.apple.quarantine", binary], { stdio: "ignore" }));
}

function attempt(action: () => void): void {
  try {
    action();
  } catch {
    // Ignore the error: the bridge usually starts without this step, too.
  }
}
