import { startLimit } from "../../page-api/limit";
import { steadyNow } from "../../page-api/steady-clock";

const SERVER_GETRENNT_NEUWAHL_MS = 90_000;
const SERVER_NEUWAHL_MIN_ABSTAND_MS = 300_000;
/** Each push makes the bridge reload its accounts, which a key that is refused doesn't deserve. */
const REFUSED_NEUWAHL_MS = 3_600_000;
/** Ten minutes in which the server was there each time, and still didn't let the bridge in. */
const REFUSALS = 3;

export interface ServerLossOptions {
  /** Hands the bridge its key and an address of the server once more; false when that failed. */
  chooseServerAgain: (lostSince: number) => Promise<boolean>;
  isServerUp: () => Promise<boolean>;
  /** The server is there and doesn't know the key. */
  onRefused: () => void;
}

export interface ServerLoss {
  begin(): void;
  end(): void;
}

interface Loss {
  since: number;
  refusals: number;
  endWait: () => void;
}

/**
 * What happens while a bridge with a key has no connection to its server. It goes by a clock of its own: a bridge may
 * report only what changes.
 */
export function createServerLoss({ chooseServerAgain, isServerUp, onRefused }: ServerLossOptions): ServerLoss {
  let current: Loss | null = null;
  let lastChoice = Number.NEGATIVE_INFINITY;

  async function act(loss: Loss): Promise<void> {
    lastChoice = steadyNow();
    const isUp = await isServerUp();
    if (loss !== current) return;
    // One that is away lets nobody in, and the accounts here are to be traded on undisturbed.
    const isRefused = isUp && (await chooseServerAgain(loss.since));
    if (loss !== current) return;
    loss.refusals = isRefused ? loss.refusals + 1 : 0;
    if (loss.refusals === REFUSALS) onRefused();
    wait(loss, loss.refusals < REFUSALS ? SERVER_NEUWAHL_MIN_ABSTAND_MS : REFUSED_NEUWAHL_MS);
  }
  function wait(loss: Loss, ms: number): void {
    loss.endWait = startLimit(ms, () => void act(loss));
  }

  return {
    begin() {
      if (current) return;
      const since = steadyNow();
      current = { since, refusals: 0, endWait: () => {} };
      wait(current, Math.max(SERVER_GETRENNT_NEUWAHL_MS, lastChoice + SERVER_NEUWAHL_MIN_ABSTAND_MS - since));
    },
    end() {
      current?.endWait();
      current = null;
    },
  };
}
