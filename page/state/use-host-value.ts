import { useEffect, useState } from "react";
import type { TerminalApi } from "../../src/page-api/terminal";
import { quietly } from "./quietly";

type Subscribe<T> = (callback: (value: T) => void) => () => void;

/**
 * Returns a value of the main process: requests it once, then follows the pushed changes. Null until the value is
 * known. Pass the same two functions at every render, because new functions start a new request.
 */
export function useHostValue<T>(
  ask: (terminal: TerminalApi) => Promise<T | null> | undefined,
  subscribe?: (terminal: TerminalApi) => Subscribe<T> | undefined,
): T | null {
  const [value, setValue] = useState<T | null>(null);
  useEffect(() => {
    const { terminal } = window;
    if (!terminal) return;
    let settled = false;
    const take = (next: T | null) => {
      settled = true;
      setValue(next);
    };
    const end = quietly(() => subscribe?.(terminal)?.(take));
    // Ignore the answer if a pushed value has arrived in the meantime, because the pushed value is newer.
    quietly(() => ask(terminal))?.then(
      (answer) => settled || setValue(answer ?? null),
      () => {},
    );
    return () => {
      settled = true;
      end?.();
    };
  }, [ask, subscribe]);
  return value;
}

const askVersion = (terminal: TerminalApi) => terminal.app?.getVersion();

/** Returns "" until the version is known. If the main process fails, it answers with an object, so check the type. */
export function useAppVersion(): string {
  const version = useHostValue(askVersion);
  return typeof version === "string" ? version : "";
}
