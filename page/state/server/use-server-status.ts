import type { TerminalApi } from "../../../src/page-api/terminal";
import type { ServerBridgeStatus } from "../../../src/page-api/types";
import { useHostValue } from "../use-host-value";
import { AuthStore } from "./auth-store";

const server = {
  ask: (terminal: TerminalApi) => terminal.status?.get(),
  push: (terminal: TerminalApi) => terminal.status?.onUpdate,
};

/** What the server said of the user's bridge when the host last asked it. */
export const useServerStatus = (): ServerBridgeStatus | null => useHostValue(server.ask, server.push);

/** The server knows the user no more whose terminal this is: exchanges and accounts of other computers are out of reach. */
export function useHasSessionEnded(): boolean {
  const isShown = AuthStore(({ authenticated, leaving }) => authenticated && leaving === null);
  return useServerStatus()?.state === "logged_out" && isShown;
}
