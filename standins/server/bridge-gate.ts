import { HOSTS } from "../../src/page-api/hosts";
import type { HostHandler } from "../types";

/** What the terminal sees of the maker's bridge servers when it asks which of them it can reach. */
export interface BridgeGate extends HostHandler {
  /** Hosts that answer nothing. */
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
