import { watchPriceAlerts } from "../chart/alerts/watch-alerts";
import { KiTerminalStore } from "../info/ki/ki-terminal-store";
import { resumeCloseAll } from "../positions/close-all/close-all-desk";
import { startJournalDealSync } from "../positions/journal/deal-sync";
import { watchJournalPositionEvents } from "../positions/journal/watch-positions";
import { keepSymbolsFresh } from "../state/accounts/symbols/symbol-lists";
import { endOfAll } from "../state/end-of-all";
import { WorkspaceStore } from "../state/workspace/workspace-store";
import { startWorkspaceSync } from "../state/workspace/workspace-sync";
import { resumeMakerRuns } from "../trading/crypto/maker/left-runs";
import { resumeExchangeCommands } from "../trading/crypto/sending/send-exchange-command";
import { resumeCommands } from "../trading/metatrader/sending/send-command";
import "./synced-stores";

/** Jobs that start with a sign-in. If a job must end with the sign-out, it returns a function that ends it. */
export const SIGNED_IN_JOBS: readonly (() => (() => void) | undefined)[] = [
  () => {
    startWorkspaceSync();
    void WorkspaceStore.getState().loadRemoteList();
    return undefined;
  },
  () => KiTerminalStore.getState().start(),
  keepSymbolsFresh,
  watchPriceAlerts,
  () => {
    resumeCommands(resumeCloseAll);
    return undefined;
  },
  resumeMakerRuns,
  resumeExchangeCommands,
  () => startJournalDealSync(logAs("tagebuch-sync")),
  () => watchJournalPositionEvents(logAs("tagebuch-bild")),
];

const logAs = (name: string) => (line: string) => console.info(`[${name}] ${line}`);

export const startJobs = (jobs: typeof SIGNED_IN_JOBS): (() => void) => endOfAll(jobs.map((start) => start()));
