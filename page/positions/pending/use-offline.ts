import { useSyncExternalStore } from "react";

/** Whether the computer knows that it has no network. */
export const useOffline = (): boolean => useSyncExternalStore(listen, () => navigator.onLine === false);

function listen(tell: () => void): () => void {
  window.addEventListener("online", tell);
  window.addEventListener("offline", tell);
  return () => {
    window.removeEventListener("online", tell);
    window.removeEventListener("offline", tell);
  };
}
