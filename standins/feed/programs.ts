/** The smallest package that the terminal takes. */
const PACKAGE_BYTES = 1024 * 1024;

export interface BridgeRelease {
  version: string;
  protocol?: number;
  minTerminalVersion?: string;
  /** The program starts, but never answers. */
  neverReady?: boolean;
}

/** A bridge program in one file: a script of Node's, which every system has here, that runs the bridge of this world. */
export function bridgePackage({ version, neverReady }: BridgeRelease, program: string): Buffer {
  const settings = { KESTROVA_BRIDGE_VERSION: version, ...(neverReady && { KESTROVA_BRIDGE_NEVER_READY: "1" }) };
  const lines = [`Object.assign(process.env, ${JSON.stringify(settings)});`, `require(${JSON.stringify(program)});`];
  return padded(lines, PACKAGE_BYTES, "/");
}

/** A system's installer, which does nothing; on Linux it is also the terminal's new program file. */
export function terminalInstaller(version: string, ending: "exe" | "zip" | "AppImage"): Buffer {
  return padded(["#!/bin/sh", `echo "Kestrova Terminal ${version} (${ending})"`, "exit 0"], 64 * 1024);
}

function padded(lines: string[], bytes: number, comment = "#"): Buffer {
  const script = Buffer.from(`${lines.join("\n")}\n`);
  return Buffer.concat([script, Buffer.alloc(bytes - script.length, comment)]);
}
