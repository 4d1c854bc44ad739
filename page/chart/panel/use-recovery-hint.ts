import { useEffect, useState } from "react";
import type { RecoveryStatus } from "../../feeds/chart-data/types";

const HINT_AFTER_MS = 20_000;

/** A short gap in an exchange's candles mends itself unseen. */
export function useRecoveryHint(status: RecoveryStatus | null): "retrying" | "gap" | null {
  const [isDue, setIsDue] = useState(false);
  const trouble = status === "retrying" || status === "gap" ? status : null;
  useEffect(() => {
    if (!trouble) {
      setIsDue(false);
      return;
    }
    const timer = setTimeout(() => setIsDue(true), HINT_AFTER_MS);
    return () => clearTimeout(timer);
  }, [trouble]);
  return isDue ? trouble : null;
}
