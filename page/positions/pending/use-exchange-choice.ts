import { useState } from "react";

/** The only exchange chooses itself, until one that was chosen has gone: then the user says which is meant. */
export function useExchangeChoice(exchanges: readonly string[]): [string | null, (exchange: string | null) => void] {
  const [choice, setChoice] = useState<{ exchange: string | null; byItself: boolean }>({
    exchange: null,
    byItself: true,
  });
  const [only] = exchanges;
  if (choice.exchange !== null && !exchanges.includes(choice.exchange)) setChoice({ exchange: null, byItself: false });
  else if (choice.exchange === null && choice.byItself && only && exchanges.length === 1)
    setChoice({ ...choice, exchange: only });
  return [choice.exchange, (exchange) => setChoice({ exchange, byItself: true })];
}
