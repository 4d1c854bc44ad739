import { type Poll, startPoll } from "../../state/poll";
import { apiClient } from "../../state/server/api-client";
import { createStore } from "../../state/storage/create-store";
import { EMPTY_KI_STAND, readKiStand } from "./ki-stand";
import type { KiTerminalStand } from "./ki-types";

export const KI_STATUS_POLL_MS = 30_000;

interface KiTerminalState {
  stand: Readonly<KiTerminalStand>;
  /** The last refresh failed: `stand` may be old. */
  ladeFehler: boolean;
  refresh(): Promise<void>;
  /** Polls until the answered function is called. While a poll runs, a second start and its end do nothing. */
  start(): () => void;
}

/** Raised by every start and stop: an answer that was asked for before says nothing any more. */
let generation = 0;
let poll: Poll | null = null;

export const KiTerminalStore = createStore<KiTerminalState>((set, get) => ({
  stand: EMPTY_KI_STAND,
  ladeFehler: false,
  refresh: async () => {
    const asked = generation;
    try {
      const answer = await apiClient.get("/api/ki/terminal-stand");
      if (asked === generation) set({ stand: readKiStand(answer), ladeFehler: false });
    } catch {
      if (asked === generation) set({ ladeFehler: true });
    }
  },
  start: () => {
    if (poll) return () => {};
    generation += 1;
    // Without a network the status grows old, and only a failure says so.
    const own = startPoll({ everyMs: KI_STATUS_POLL_MS, worksOffline: true, ask: get().refresh });
    poll = own;
    return () => {
      if (poll !== own) return;
      generation += 1;
      own.end();
      poll = null;
      set({ stand: EMPTY_KI_STAND, ladeFehler: false });
    };
  },
}));

const NO_SYMBOLS: readonly string[] = [];

/** What the AI trades. */
export const useKiSymbols = (): readonly string[] =>
  KiTerminalStore((state) => state.stand.konto?.symbole ?? NO_SYMBOLS);
