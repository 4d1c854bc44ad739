import { useEffect, useState } from "react";

/** Whether something has been so for that long: most of what a view lacks is there before it need be said. */
export function useLasting(ms: number, isSo = true): boolean {
  const [isLong, setIsLong] = useState(false);
  useEffect(() => {
    if (!isSo) return;
    const timer = setTimeout(() => setIsLong(true), ms);
    return () => {
      clearTimeout(timer);
      setIsLong(false);
    };
  }, [ms, isSo]);
  return isSo && isLong;
}
