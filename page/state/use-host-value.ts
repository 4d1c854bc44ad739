import { useEffect, useState } from "react";
import type { TerminalApi } from "../../src/page-api/terminal";
import { quietly } from "./quietly";

type Subscribe<T> = (callback: (value: T) => void) => () => void;

/** A value of the host that is asked for once and then pushed; null while unknown. Both functions stay the same. */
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
    // An answer that a push has overtaken is the older one.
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

/** Empty while unknown. A host that failed answers a record in place of the text. */
export function useAppVersion(): string {
  const version = useHostValue(askVersion);
  return typeof version === "string" ? version : "";
}
