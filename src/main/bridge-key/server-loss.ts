import { startLimit } from "../../page-api/limit";
import { steadyNow } from "../../page-api/steady-clock";

const SERVER_GETRENNT_NEUWAHL_MS = 90_000;
const SERVER_NEUWAHL_MIN_ABSTAND_MS = 300_000;
/**
 * How long to wait before calling `chooseServerAgain` again, once the server has refused the key several times. Each
 * call sends the bridge its key, and the bridge then reloads its accounts, so these calls must be rare.
 */
const REFUSED_NEUWAHL_MS = 3_600_000;
/**
 * The key counts as refused after this many refusals in a row. They are five minutes apart, so this takes ten minutes.
 */
const REFUSALS = 3;

export interface ServerLossOptions {
  /**
   * Chooses one of the server's addresses again, and sends this address and the key to the bridge. Resolves to false if
   * that failed.
   */
  chooseServerAgain: (lostSince: number) => Promise<boolean>;
  isServerUp: () => Promise<boolean>;
  /** Called when the server can be reached, but has refused the bridge several times. */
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
 * Helps a bridge that has its key but has lost the connection to its server. Chooses a server address and sends the key
 * again after 90 seconds, and then every few minutes. Uses timers, because the bridge may report the loss only once.
 */
export function createServerLoss({ chooseServerAgain, isServerUp, onRefused }: ServerLossOptions): ServerLoss {
  let current: Loss | null = null;
  let lastChoice = Number.NEGATIVE_INFINITY;

  async function act(loss: Loss): Promise<void> {
    lastChoice = steadyNow();
    const isUp = await isServerUp();
    if (loss !== current) return;
    // Don't call `chooseServerAgain` while the server is down: the call would make the bridge reload its accounts,
    // which interrupts them, but the bridge still couldn't connect.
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
