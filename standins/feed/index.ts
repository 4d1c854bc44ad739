import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join, resolve } from "node:path";
import { version as ownVersion } from "../../package.json";
import { HOSTS } from "../../src/page-api/hosts";
import { pathOf } from "../http";
import type { HostHandler } from "../types";
import { type BridgeRelease, bridgePackage, terminalInstaller } from "./programs";
import { createSigner } from "./signer";

export interface FeedOptions {
  /** The folder of the signing key. A missing key is created. */
  dataDir: string;
  /**
   * The path of the simulated bridge program. Every published bridge package starts this program. Default: the built
   * program in `out/standins`.
   */
  bridgeProgram?: string;
}
export interface TerminalRelease {
  version: string;
  releaseNotes?: string;
}
export interface FeedFaults {
  /** The file in which one byte differs from the signed original. */
  flipped: "terminal-manifest" | "installer" | "bridge-manifest" | "bridge-package" | null;
  /** Hosts that answer every request with status 503. */
  down: string[];
  /** Downloads break off after this many bytes. */
  dropAfterBytes: number | null;
}
export interface Feed extends HostHandler {
  /** The public signing key in PEM format. The main process reads it from KESTROVA_LOCAL_UPDATE_KEY. */
  readonly publicKey: string;
  readonly faults: FeedFaults;
  publishTerminal(release: TerminalRelease): void;
  publishBridge(release: BridgeRelease): void;
  /** Writes a bridge release to the terminal's data folder, as if an earlier update had installed it. */
  placeBridge(userDataFolder: string, release: BridgeRelease): void;
}

const BRIDGE_FILE = process.platform === "win32" ? "Brantel-Bridge.exe" : "Brantel-Bridge";
/** The suffix in the names of each system's feed files, and the file extension of its installer. */
const INSTALLERS = { "": "exe", "-mac": "zip", "-linux": "AppImage", "-linux-arm64": "AppImage" } as const;
type Ending = (typeof INSTALLERS)[keyof typeof INSTALLERS];

/** Simulates the update server. At first, it offers the terminal's own version and no bridge. */
export function createFeed({ dataDir, bridgeProgram = join("out", "standins", "bridge.cjs") }: FeedOptions): Feed {
  const signer = createSigner(dataDir);
  const faults: FeedFaults = { flipped: null, down: [], dropAfterBytes: null };
  const program = resolve(bridgeProgram);
  let terminal: TerminalRelease = { version: ownVersion };
  let bridge: BridgeRelease | null = null;

  /**
   * Returns the installer. A forged installer has a matching hash in `latest.yml`, because an attacker could change
   * this unsigned file, too.
   */
  const installer = (ending: Ending) =>
    flippedIf(faults.flipped === "installer", terminalInstaller(terminal.version, ending), -1);

  function terminalManifest(ending: Ending): Buffer {
    const file = terminalInstaller(terminal.version, ending);
    const payload = {
      version: terminal.version,
      filename: installerName(terminal.version, ending),
      size: file.length,
      sha512: createHash("sha512").update(file).digest("base64"),
    };
    return flippedInPayload(faults.flipped === "terminal-manifest", signer.envelope(payload, { algorithm: "ed25519" }));
  }

  function bridgeManifest(release: BridgeRelease): Buffer {
    const file = bridgePackage(release, program);
    const sha256 = createHash("sha256").update(file).digest("hex");
    const { version } = release;
    const artifact = (key: string) => ({ url: `/bridge/${version}/${key}/${BRIDGE_FILE}`, sha256, size: file.length });
    const keys = ["linux-x64", "mac-arm64", "mac-x64", "win-x64"];
    const artifacts = Object.fromEntries(keys.map((key) => [key, artifact(key)]));
    return flippedInPayload(faults.flipped === "bridge-manifest", signer.envelope({ version, artifacts }));
  }

  function fileAt(path: string): Buffer | null {
    const name = path.slice(1);
    for (const [suffix, ending] of Object.entries(INSTALLERS)) {
      if (name === `latest${suffix}.yml`) return channelFile(terminal, ending, installer(ending));
      if (name === `terminal-manifest${suffix}.json`) return terminalManifest(ending);
      if (name === installerName(terminal.version, ending)) return installer(ending);
    }
    if (!bridge) return null;
    if (name === "bridge/latest.json") return bridgeManifest(bridge);
    if (!name.startsWith(`bridge/${bridge.version}/`)) return null;
    return flippedIf(faults.flipped === "bridge-package", bridgePackage(bridge, program), -1);
  }

  return {
    hosts: [`updates.${HOSTS.productDomain}`, `updates.${HOSTS.makerDomain}`],
    publicKey: signer.publicKey,
    faults,
    publishTerminal(release) {
      terminal = release;
    },
    publishBridge(release) {
      bridge = release;
    },
    placeBridge(userDataFolder, release) {
      const folder = join(userDataFolder, "bridge", release.version);
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, BRIDGE_FILE), bridgePackage(release, program), { mode: 0o755 });
      writeFileSync(join(folder, "version.json"), JSON.stringify({ version: release.version }));
      writeFileSync(join(folder, "manifest.sig.json"), bridgeManifest(release));
    },
    request(request: IncomingMessage, response: ServerResponse) {
      const host = (request.headers.host ?? "").replace(/:\d+$/, "");
      const file = fileAt(pathOf(request));
      if (faults.down.includes(host)) response.writeHead(503).end();
      else if (!file) response.writeHead(404).end();
      else send(response, file, faults);
    },
  };
}

function send(response: ServerResponse, file: Buffer, { dropAfterBytes }: FeedFaults): void {
  response.writeHead(200, { "Content-Length": file.length, "Content-Type": "application/octet-stream" });
  if (dropAfterBytes !== null && dropAfterBytes < file.length)
    response.write(file.subarray(0, dropAfterBytes), () => response.destroy());
  else response.end(file);
}

const installerName = (version: string, ending: string) => `Kestrova-Terminal-${version}.${ending}`;

/** Returns the file that the update framework reads, for example `latest.yml`. */
function channelFile({ version, releaseNotes }: TerminalRelease, ending: string, file: Buffer): Buffer {
  const name = installerName(version, ending);
  const sha512 = createHash("sha512").update(file).digest("base64");
  const lines = [
    `version: ${version}`,
    "files:",
    `  - url: ${name}`,
    `    sha512: ${sha512}`,
    `    size: ${file.length}`,
    `path: ${name}`,
    `sha512: ${sha512}`,
    `releaseDate: '${new Date(0).toISOString()}'`,
  ];
  if (releaseNotes) lines.push(`releaseNotes: ${JSON.stringify(releaseNotes)}`);
  return Buffer.from(`${lines.join("\n")}\n`);
}

/**
 * Changes a byte inside the signed payload. The manifest stays valid JSON, so only the signature check can find the
 * change.
 */
const flippedInPayload = (on: boolean, manifest: Buffer) => flippedIf(on, manifest, manifest.indexOf("version"));

function flippedIf(on: boolean, bytes: Buffer, position: number): Buffer {
  if (!on) return bytes;
  const copy = Buffer.from(bytes);
  const index = position < 0 ? copy.length + position : position;
  copy.writeUInt8(copy.readUInt8(index) ^ 1, index);
  return copy;
}
