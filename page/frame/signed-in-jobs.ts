import { KiTerminalStore } from "../info/ki-terminal-store";
import { keepSymbolsFresh } from "../state/accounts/symbols/symbol-lists";
import { watchDisk } from "../state/storage/disk-watch";
import { startWorkspaceSync } from "../state/sync/workspace-sync";
import { WorkspaceStore } from "../state/workspace/workspace-store";
import { resumeExchangeCommands } from "../trading/crypto/sending/send-exchange-command";
import { resumeMakerRuns } from "../trading/maker/left-runs";
import { resumeCommands } from "../trading/metatrader/sending/send-command";
import "./synced-stores";

/** Work that begins with a sign-in. A job that must end with the sign-out answers how to end it. */
export const SIGNED_IN_JOBS: readonly (() => (() => void) | undefined)[] = [
  () => {
    startWorkspaceSync();
    void WorkspaceStore.getState().loadRemoteList();
    return undefined;
  },
  () => KiTerminalStore.getState().start(),
  keepSymbolsFresh,
  watchDisk,
  resumeCommands,
  resumeMakerRuns,
  resumeExchangeCommands,
];

export function startJobs(jobs: typeof SIGNED_IN_JOBS): () => void {
  const stops = jobs.map((start) => start());
  return () => {
    for (const stop of stops) stop?.();
  };
}
