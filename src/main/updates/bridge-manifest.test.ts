import { expect, test } from "vitest";
import { HOSTS } from "../../page-api/hosts";
import { artifactUrl, decideUpdate, fetchManifest } from "./bridge-manifest";
import type { BridgePayload } from "./manifest-verify";

const MIB = 1024 * 1024;
const ARTIFACT = { url: "/x", sha256: "a".repeat(64), size: MIB };
const BASE = `https://updates.${HOSTS.productDomain}/feed/`;

function decide(payload: Partial<BridgePayload>, artifact: object | null = ARTIFACT) {
  const offered = { version: "1.3", artifacts: { "linux-x64": artifact }, ...payload };
  const installed = { versionToStart: () => "1.2.0", isBad: (version: string) => version === "1.6.6" };
  return decideUpdate(offered, installed, { terminalVersion: "0.3.206", key: "linux-x64" });
}

test.each<[string, Partial<BridgePayload>, object | null, object]>([
  ["the same version, written shorter", { version: "1.2", minTerminalVersion: "9" }, null, { reason: "uptodate" }],
  ["an older version", { version: "1.1.9" }, ARTIFACT, { reason: "uptodate", active: "1.2.0", manifest: "1.1.9" }],
  ["a version that never got ready here", { version: "1.6.6" }, ARTIFACT, { update: false, reason: "known_bad" }],
  [
    "a version for a newer terminal",
    { minTerminalVersion: "0.4.0" },
    null,
    { reason: "terminal_too_old", need: "0.4.0" },
  ],
  ["an unreadable minimum version of the terminal", { minTerminalVersion: "soon" }, ARTIFACT, { update: true }],
  ["no package for this machine", {}, null, { reason: "no_artifact_for_platform" }],
  ["a hash in capital letters", {}, { ...ARTIFACT, sha256: "A".repeat(64) }, { reason: "no_artifact_for_platform" }],
  ["a package that is one byte too small", {}, { ...ARTIFACT, size: MIB - 1 }, { reason: "no_artifact_for_platform" }],
  [
    "the largest package",
    { protocol: 2 },
    { ...ARTIFACT, size: 256 * MIB },
    { update: true, version: "1.3", protocol: 2 },
  ],
  [
    "a package that is one byte too large",
    {},
    { ...ARTIFACT, size: 256 * MIB + 1 },
    { reason: "no_artifact_for_platform" },
  ],
])("the decision about an offered bridge: %s", (_case, payload, artifact, expected) => {
  expect(decide(payload, artifact)).toMatchObject(expected);
});

test.each([
  ["bridge/1/x", `${BASE}bridge/1/x`],
  ["/bridge/1/x", `${BASE}bridge/1/x`],
  [`https://updates.${HOSTS.makerDomain}/x`, `https://updates.${HOSTS.makerDomain}/x`],
  [`HTTP://updates.${HOSTS.makerDomain}/x`, null],
  [`https://updates.${HOSTS.makerDomain}:8443/x`, null],
  ["https://elsewhere.test/x", null],
  ["", null],
])("the address %s leads to the download %s", (url, expected) => {
  expect(artifactUrl(url, BASE)).toBe(expected);
});

test("a feed outside the update hosts is never requested", async () => {
  await expect(fetchManifest("https://elsewhere.test/")).rejects.toThrow("manifest_url_not_allowed");
});
