import type { LifecycleResult } from "../../page-api/types";
import { messageOf } from "../log/message-of";

export const DEFAULT_DELAYS_MS: readonly number[] = [45_000, 90_000, 180_000, 300_000];
/** After one of these failures, the retries end, because the user must act first, for example sign in. */
const STOP_REASONS = new Set(["auth_required", "not_authenticated", "csrf_blocked", "key_unanswered"]);

export interface KeyRetryDeps {
  /** The wait before each retry. The last wait is used for all further retries. */
  delaysMs?: readonly number[];
  isBridgeRunning: () => boolean;
  isServerConnected: () => boolean;
  pushBridgeKey: () => Promise<LifecycleResult | undefined>;
  log?: (text: string) => void;
}

export interface KeyRetry {
  /** Returns false if a retry is already scheduled, or if the bridge doesn't run. */
  schedule(reason: string): boolean;
  cancel(): void;
  isScheduled(): boolean;
  attempts(): number;
}

/** Retries a failed push of the bridge key. The waits between the retries grow. */
export function createKeyRetry(deps: KeyRetryDeps): KeyRetry {
  const delays = deps.delaysMs?.length ? deps.delaysMs : DEFAULT_DELAYS_MS;
  const log = deps.log ?? (() => {});
  let timer: NodeJS.Timeout | null = null;
  let attempts = 0;
  let generation = 0;

  function schedule(reason: string): boolean {
    if (timer || !deps.isBridgeRunning()) return false;
    const delay = delays[Math.min(attempts, delays.length - 1)] as number;
    attempts += 1;
    log(`key-retry: Versuch ${attempts} in ${Math.round(delay / 1000)}s (Grund: ${reason})`);
    timer = setTimeout(fire, delay);
    return true;
  }

  async function fire(): Promise<void> {
    timer = null;
    // If the bridge is connected to its server, the key works, so no retry is needed.
    if (!deps.isBridgeRunning() || deps.isServerConnected()) {
      attempts = 0;
      return;
    }
    const own = generation;
    const result = await push();
    if (own !== generation) return;
    const { ok, reason, reused, throttled } = result;
    const shown = { ok: Boolean(ok), reason, reused: Boolean(reused), throttled: Boolean(throttled) };
    log(`key-retry: pushBridgeKey → ${JSON.stringify(shown)}`);
    if (ok || STOP_REASONS.has(reason ?? "")) attempts = 0;
    else schedule(reason || "key_push_failed");
  }

  async function push(): Promise<LifecycleResult> {
    try {
      return (await deps.pushBridgeKey()) ?? { ok: false, reason: "no_result" };
    } catch (error) {
      return { ok: false, reason: "threw", error: messageOf(error) };
    }
  }

  return {
    schedule,
    cancel() {
      if (timer) clearTimeout(timer);
      timer = null;
      attempts = 0;
      generation += 1;
    },
    isScheduled: () => timer !== null,
    attempts: () => attempts,
  };
}
