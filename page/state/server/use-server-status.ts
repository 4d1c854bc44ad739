import type { TerminalApi } from "../../../src/page-api/terminal";
import type { ServerBridgeStatus } from "../../../src/page-api/types";
import { useHostValue } from "../use-host-value";
import { AuthStore } from "./auth-store";

const server = {
  ask: (terminal: TerminalApi) => terminal.status?.get(),
  push: (terminal: TerminalApi) => terminal.status?.onUpdate,
};

/** Returns the status of the user's bridge that the main process last got from the server. */
export const useServerStatus = (): ServerBridgeStatus | null => useHostValue(server.ask, server.push);

/**
 * Returns true if the terminal is open, but the user's session on the server has expired. Until the next sign-in, the
 * terminal can't reach exchange accounts and accounts on other computers.
 */
export function useHasSessionEnded(): boolean {
  const isShown = AuthStore(({ authenticated, leaving }) => authenticated && leaving === null);
  return useServerStatus()?.state === "logged_out" && isShown;
}
