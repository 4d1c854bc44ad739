import { useEffect, useState } from "react";

const FIRST_MOMENTS_MS = 4000;

/** True while a panel is so young that the accounts may still be on their way. */
export function useFirstMoments(): boolean {
  const [isYoung, setYoung] = useState(true);
  useEffect(() => {
    const timer = setTimeout(() => setYoung(false), FIRST_MOMENTS_MS);
    return () => clearTimeout(timer);
  }, []);
  return isYoung;
}
