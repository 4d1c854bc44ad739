import { startPoll } from "./poll";
import { holdWrites, releaseWrites, writeAllAnew } from "./storage/local-storage";
import { endStorageFull, tellStorageFull } from "./storage/storage-full";

const LOOK_MS = 60_000;

/** On a full disk the page's storage still takes every change, and loses it at the end: only the host sees that. */
export function watchDisk(): () => void {
  let wasFull = false;
  const poll = startPoll({
    everyMs: LOOK_MS,
    worksOffline: true,
    ask: async () => window.terminal?.app.isDiskFull(),
    take: (answer) => {
      const isFull = answer === true;
      if (isFull) holdWrites();
      if (isFull && !wasFull) tellStorageFull();
      if (wasFull && !isFull) {
        releaseWrites();
        writeAllAnew();
        endStorageFull();
      }
      wasFull = isFull;
    },
  });
  return () => poll.end();
}
