/** The smallest bridge package that the terminal accepts. */
const PACKAGE_BYTES = 1024 * 1024;

export interface BridgeRelease {
  version: string;
  /** True if the program starts, but never becomes ready. */
  neverReady?: boolean;
}

/** Returns a bridge program as a single file: a Node.js script that runs the simulated bridge on every system. */
export function bridgePackage({ version, neverReady }: BridgeRelease, program: string): Buffer {
  const settings = { KESTROVA_BRIDGE_VERSION: version, ...(neverReady && { KESTROVA_BRIDGE_NEVER_READY: "1" }) };
  const lines = [`Object.assign(process.env, ${JSON.stringify(settings)});`, `require(${JSON.stringify(program)});`];
  return padded(lines, PACKAGE_BYTES, "/");
}

/** Returns a fake installer of the terminal: a script that only prints the terminal's version. */
export function terminalInstaller(version: string, ending: "exe" | "zip" | "AppImage"): Buffer {
  return padded(["#!/bin/sh", `echo "Kestrova Terminal ${version} (${ending})"`, "exit 0"], 64 * 1024);
}

function padded(lines: string[], bytes: number, comment = "#"): Buffer {
  const script = Buffer.from(`${lines.join("\n")}\n`);
  return Buffer.concat([script, Buffer.alloc(bytes - script.length, comment)]);
}
