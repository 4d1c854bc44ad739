import { type Poll, startPoll } from "../../state/poll";
import { apiClient } from "../../state/server/api-client";
import { createStore } from "../../state/storage/create-store";
import { EMPTY_KI_STAND, readKiStand } from "./ki-stand";
import type { KiTerminalStand } from "./ki-types";

export const KI_STATUS_POLL_MS = 30_000;

interface KiTerminalState {
  stand: Readonly<KiTerminalStand>;
  /** True if the last refresh failed, so `stand` may be old. */
  ladeFehler: boolean;
  /**
   * Starts polling, and returns a function that stops it. If polling is already running, this call changes nothing, and
   * the returned function does nothing.
   */
  start(): () => void;
}

let poll: Poll | null = null;

export const KiTerminalStore = createStore<KiTerminalState>((set) => ({
  stand: EMPTY_KI_STAND,
  ladeFehler: false,
  start: () => {
    if (poll) return () => {};
    const own = startPoll({
      everyMs: KI_STATUS_POLL_MS,
      // Poll even without a network, because only a failed request marks the status as old.
      worksOffline: true,
      ask: async () => readKiStand(await apiClient.get("/api/ki/terminal-stand")),
      take: (stand) => set({ stand, ladeFehler: false }),
      failed: () => set({ ladeFehler: true }),
    });
    poll = own;
    return () => {
      if (poll !== own) return;
      own.end();
      poll = null;
      set({ stand: EMPTY_KI_STAND, ladeFehler: false });
    };
  },
}));

const NO_SYMBOLS: readonly string[] = [];

/** Returns the symbols that the AI trader trades. */
export const useKiSymbols = (): readonly string[] =>
  KiTerminalStore((state) => state.stand.konto?.symbole ?? NO_SYMBOLS);
