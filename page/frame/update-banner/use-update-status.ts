import { useState } from "react";
import type { TerminalApi } from "../../../src/page-api/terminal";
import type { TerminalUpdateStatus } from "../../../src/page-api/types";
import { useHostValue } from "../../state/use-host-value";

const ask = (terminal: TerminalApi) => terminal.updater?.get();
const push = (terminal: TerminalApi) => terminal.updater?.onStatus;

interface UpdateStatus {
  status: TerminalUpdateStatus | null;
  /** True while an update that was ready is checked again. It can't be installed before it is ready again. */
  isCheckedAgain: boolean;
}

/**
 * Returns the state of the program's update. The regular check for updates also finds an update that is already ready,
 * and checks its file again. Until then, this hook returns the update as ready, so that the user's open dialog about
 * the update isn't closed.
 */
export function useUpdateStatus(): UpdateStatus {
  const status = useHostValue(ask, push);
  const [ready, setReady] = useState<TerminalUpdateStatus | null>(null);
  const isCheckedAgain = status !== null && ready !== null && mayStayReady(status, ready);
  const shown = isCheckedAgain ? ready : status;
  const nextReady = shown?.state === "ready" ? shown : null;
  if (nextReady !== ready) setReady(nextReady);
  return { status: shown, isCheckedAgain };
}

function mayStayReady({ state, version }: TerminalUpdateStatus, ready: TerminalUpdateStatus): boolean {
  if (state === "checking") return true;
  return ["available", "downloading", "verifying"].includes(state) && version === ready.version;
}
