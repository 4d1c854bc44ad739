import { UPDATE_HOSTS, UPDATES_URL } from "../config";
import type { SendRequest } from "../server/http-exchange";
import { DOWNLOAD_MAX_BYTES, httpGetBuffer, ownVersion } from "./bridge-transfer";
import type { BridgeVersions } from "./bridge-versions";
import { type BridgePayload, checkBridgeManifest, type SignedEnvelope } from "./manifest-verify";
import { terminalUpdater } from "./updater";
import { cmpVersion, isVersionText, type PlatformKey, platformKey } from "./version-text";

const MANIFEST_MAX_BYTES = 65_536;
const DOWNLOAD_MIN_BYTES = 1024 * 1024;
const SHA256_RE = /^[0-9a-f]{64}$/;

export interface BridgeArtifact {
  url: string;
  sha256: string;
  size: number;
}
export type BridgeUpdateDecision =
  | { update: false; reason: "uptodate"; active: string; manifest: string }
  | { update: false; reason: "terminal_too_old"; need: string; have: string }
  | { update: false; reason: "known_bad" }
  | { update: false; reason: "no_artifact_for_platform"; key: PlatformKey }
  | { update: true; version: string; protocol: unknown; artifact: BridgeArtifact; key: PlatformKey };

/**
 * Downloads the bridge's manifest and checks its signature. Throws an error whose message is a short code, such as
 * "manifest_url_not_allowed". If the feed has no manifest, the property `code` of the error is the HTTP status 404.
 */
export async function fetchManifest(
  base: string = aktiveBasis(),
  send?: SendRequest,
): Promise<{ payload: BridgePayload; outer: SignedEnvelope }> {
  const url = enforceAllowedUrl(`${base}bridge/latest.json`);
  if (!url) throw new Error("manifest_url_not_allowed");
  return checkBridgeManifest(await httpGetBuffer(url, MANIFEST_MAX_BYTES, send));
}

/** Decides whether this computer installs the offered version. An older version is never installed. */
export function decideUpdate(
  payload: BridgePayload,
  versions: Pick<BridgeVersions, "versionToStart" | "isBad">,
  { terminalVersion = ownVersion(), key = platformKey() } = {},
): BridgeUpdateDecision {
  const { version, minTerminalVersion, protocol } = payload;
  const active = versions.versionToStart();
  if (cmpVersion(version, active) <= 0) return { update: false, reason: "uptodate", active, manifest: version };
  if (versions.isBad(version)) return { update: false, reason: "known_bad" };
  const need = String(minTerminalVersion ?? "");
  if (isVersionText(need) && cmpVersion(terminalVersion, need) < 0) {
    return { update: false, reason: "terminal_too_old", need, have: terminalVersion };
  }
  const artifact = payload.artifacts[key];
  if (!isArtifact(artifact)) return { update: false, reason: "no_artifact_for_platform", key };
  return { update: true, version, protocol, artifact, key };
}

/** Returns the feed that the terminal's own updates come from, with a "/" at the end. */
export function aktiveBasis(): string {
  const base = terminalUpdater.aktiverFeed() || UPDATES_URL;
  return base.endsWith("/") ? base : `${base}/`;
}

/** Returns the full address of a package, or null if this address isn't allowed. */
export function artifactUrl(url: string, base: string = aktiveBasis()): string | null {
  if (!url) return null;
  if (/^https?:\/\//i.test(url)) return enforceAllowedUrl(url);
  return enforceAllowedUrl(base.replace(/\/$/, "") + (url.startsWith("/") ? url : `/${url}`));
}

/** Returns the address if its host is an update host. A port other than the default port isn't allowed. */
export function enforceAllowedUrl(address: string): string | null {
  const url = URL.parse(address);
  return url?.protocol === "https:" && UPDATE_HOSTS.includes(url.host) ? url.href : null;
}

function isArtifact(value: unknown): value is BridgeArtifact {
  const { url, sha256, size } = (value ?? {}) as Record<string, unknown>;
  if (typeof url !== "string" || !SHA256_RE.test(String(sha256))) return false;
  return typeof size === "number" && size >= DOWNLOAD_MIN_BYTES && size <= DOWNLOAD_MAX_BYTES;
}
