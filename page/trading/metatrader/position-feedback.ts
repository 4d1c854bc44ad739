import { useEffect, useState } from "react";

/** What came of a command for a position, as the chart says it. */
export interface PositionFeedback {
  ok: boolean;
  text: string;
}

const SHOWN_MS = 4000;

/** The feedback that stands there, and how to give a new one. It goes by itself. */
export function usePositionFeedback(): [PositionFeedback | null, (feedback: PositionFeedback) => void] {
  const [feedback, setFeedback] = useState<PositionFeedback | null>(null);
  useEffect(() => {
    if (!feedback) return;
    const timer = setTimeout(() => setFeedback(null), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [feedback]);
  return [feedback, setFeedback];
}
