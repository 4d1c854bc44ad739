import { useSyncExternalStore } from "react";

/** Returns true if the computer has no network connection. False doesn't mean that the internet can be reached. */
export const useOffline = (): boolean => useSyncExternalStore(listen, () => navigator.onLine === false);

function listen(tell: () => void): () => void {
  window.addEventListener("online", tell);
  window.addEventListener("offline", tell);
  return () => {
    window.removeEventListener("online", tell);
    window.removeEventListener("offline", tell);
  };
}
