import { execFileSync } from "node:child_process";
import { chmodSync, copyFileSync, mkdirSync, renameSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { discard, patiently } from "../patient-files";
import type { BridgeArtifact } from "./bridge-manifest";
import type { BridgeVersions } from "./bridge-versions";
import { type SignedEnvelope, sha256File } from "./manifest-verify";

/** Throws unless the file is exactly what the signed manifest names. */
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
 * Makes a checked file a version of its own. It is put together in the staging folder and appears with one rename, so a
 * half-done install never looks like a version.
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

/** A rename does not reach another volume. Whoever downloaded the file deletes what is left of it. */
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
  // macOS refuses to start a program that still carries the mark of a download.
  attempt(() => execFileSync("xattr", ["-d", "com.apple.quarantine", binary], { stdio: "ignore" }));
}

function attempt(action: () => void): void {
  try {
    action();
  } catch {
    // Not needed for the version to work.
  }
}
