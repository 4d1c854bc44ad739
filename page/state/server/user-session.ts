import { AuthStore } from "./auth-store";

const listeners = new Set<() => void>();
let session = 0;

AuthStore.subscribe((user, last) => {
  // A name that comes later belongs to the same user.
  if (!last.authenticated || (user.authenticated && (user.userId === last.userId || last.userId === null))) return;
  session += 1;
  for (const listener of listeners) listener();
});

/** Another number for every session. */
export const currentSession = (): number => session;

/** When the user signs out, or another one takes his place. */
export const onSessionEnd = (listener: () => void): void => void listeners.add(listener);

/**
 * A run asks through this: once its user has gone it gets no answer any more and stands still. With the next user's keys
 * it would trade on his account. The same holds once `signal` says that nobody wants the run any more.
 */
export function askInSession(signal?: AbortSignal): <T>(ask: () => Promise<T>) => Promise<T> {
  const own = session;
  return (ask) =>
    new Promise((resolve, reject) => {
      if (own !== session || signal?.aborted) return;
      ask().then(
        (answer) => own === session && resolve(answer),
        (error) => own === session && reject(error),
      );
    });
}
