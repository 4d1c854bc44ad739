import { useEffect, useRef } from "react";
import type { SymbolBinding } from "./types";

/** Everything that the page's components say to each other without knowing each other, with what goes along. */
export interface TerminalEvents {
  /** Bring a panel to the front, or open one of that kind. It shows the symbol, as do all panels of its group. */
  "brantel:open-panel": { id: string; symbol?: string; account?: SymbolBinding | undefined };
  "brantel:new-chart": undefined;
  "brantel:new-trade": undefined;
  "brantel:new-positions": undefined;
  "brantel:layout-reset": { name: string };
  "brantel:load-layout": { dockModel: unknown };
  /** Runs the order action of the trade panel, as its own button would. */
  "brantel:quick-trade": { side: "buy" | "sell" };
  "brantel:close-all-positions": undefined;
  "brantel:open-indicator-picker": undefined;
  "brantel:clear-drawings": undefined;
  "brantel:coach-command": { command: string };
  "brantel:open-connect": undefined;
  "brantel:open-symbol-manager": undefined;
  "brantel:chart-order": { panelId: string; seite: "long" | "short" | "schliessen"; preis: number };
  "brantel:crosshair": {
    quelle: string;
    basis: string;
    /** In seconds, UTC. */
    time: number | null;
    price: number | null;
  };
}

type EventName = keyof TerminalEvents;
type Detail<N extends EventName> = TerminalEvents[N] extends undefined ? [] : [detail: TerminalEvents[N]];

export function sendEvent<N extends EventName>(name: N, ...[detail]: Detail<N>): void {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}

/** Answers the function that ends the subscription. */
export function onEvent<N extends EventName>(name: N, handler: (detail: TerminalEvents[N]) => void): () => void {
  const listener = (event: Event) => handler((event as CustomEvent<TerminalEvents[N]>).detail);
  window.addEventListener(name, listener);
  return () => window.removeEventListener(name, listener);
}

/** Subscribes once for the life of the view; the handler may change at every render. */
export function useEvent<N extends EventName>(name: N, handler: (detail: TerminalEvents[N]) => void): void {
  const latest = useRef(handler);
  latest.current = handler;
  useEffect(() => onEvent(name, (detail) => latest.current(detail)), [name]);
}
