import { HOSTS } from "../../src/page-api/hosts";
import type { HostHandler } from "../types";

/** Simulates the servers that bridges connect to, but only as far as the terminal's connection test needs them. */
export const bridgeGate: HostHandler = {
  hosts: [`bridge.${HOSTS.productDomain}`, `bridge.${HOSTS.makerDomain}`],
  request(_request, response) {
    response.writeHead(426, { Upgrade: "websocket" }).end();
  },
};
