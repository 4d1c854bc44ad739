import { useEffect, useState } from "react";

/** Returns true once `isSo` has been true for `ms`. Use this to delay notices that may soon become needless. */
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
