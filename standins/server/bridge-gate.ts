import { HOSTS } from "../../src/page-api/hosts";
import type { HostHandler } from "../types";

/** Simulates the servers that bridges connect to, but only as far as the terminal's connection test needs them. */
export interface BridgeGate extends HostHandler {
  /** Hosts that close every connection without an answer. */
  readonly down: Set<string>;
}

export function createBridgeGate(): BridgeGate {
  const down = new Set<string>();
  return {
    hosts: [`bridge.${HOSTS.productDomain}`, `bridge.${HOSTS.makerDomain}`],
    down,
    request(request, response) {
      if (down.has(request.headers.host ?? "")) response.destroy();
      else response.writeHead(426, { Upgrade: "websocket" }).end();
    },
  };
}
