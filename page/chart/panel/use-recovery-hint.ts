import type { RecoveryStatus } from "../../feeds/chart-data/types";
import { useLasting } from "../../state/use-lasting";

const HINT_AFTER_MS = 20_000;

/** Returns the problem with an exchange's candles only after it has lasted some time. Most problems end before that. */
export function useRecoveryHint(status: RecoveryStatus | null): "retrying" | "gap" | null {
  const trouble = status === "retrying" || status === "gap" ? status : null;
  return useLasting(HINT_AFTER_MS, trouble !== null) ? trouble : null;
}
