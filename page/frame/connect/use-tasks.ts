import { useRef, useState } from "react";
import { errorMessageOf } from "./bridge-rules";

export type Tasks = ReturnType<typeof useTasks>;

/** Runs tasks and keeps the names of those that are running. A task isn't started while it is already running. */
export function useTasks() {
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set());
  /** The error of the last failed task. It is removed when the next task starts. */
  const [error, setError] = useState<{ of: string; text: string } | null>(null);
  const running = useRef(new Set<string>());
  const change = () => setBusy(new Set(running.current));
  const run = async (name: string, work: () => Promise<unknown>) => {
    if (running.current.has(name)) return;
    running.current.add(name);
    change();
    setError(null);
    try {
      await work();
    } catch (failure) {
      setError({ of: name, text: errorMessageOf(failure) });
    }
    running.current.delete(name);
    change();
  };
  return { busy, error, run };
}
