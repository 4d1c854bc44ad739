import { useRef, useState } from "react";
import { errorMessageOf } from "./bridge-rules";

export type Tasks = ReturnType<typeof useTasks>;

/** What runs just now, by name: each thing once at a time. */
export function useTasks() {
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set());
  /** Of the last that failed; it stays until the next thing begins. */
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
