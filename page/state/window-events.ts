import { useEffect, useRef } from "react";
import type { SymbolBinding } from "./types";

/** All events that components send to each other through `window`, with the data of each event. */
export interface TerminalEvents {
  /**
   * Opens a panel or brings it to the front. If `symbol` is given, the panel and its link group show this symbol. With
   * `takesFocus`, the panel gets the keyboard focus, so that the next Tab leads to its first control.
   */
  "brantel:open-panel": {
    id: string;
    symbol?: string;
    account?: SymbolBinding | undefined;
    takesFocus?: boolean;
  };
  "brantel:new-chart": undefined;
  "brantel:new-trade": undefined;
  "brantel:new-positions": undefined;
  "brantel:layout-reset": { name: string };
  "brantel:load-layout": { dockModel: unknown };
  /** Sends the order of the main trade panel, like a click on the panel's buy or sell button. */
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
    /** The time under the pointer, in UTC seconds. Null if the pointer has left the chart. */
    time: number | null;
    price: number | null;
  };
}

type EventName = keyof TerminalEvents;
type Detail<N extends EventName> = TerminalEvents[N] extends undefined ? [] : [detail: TerminalEvents[N]];

export function sendEvent<N extends EventName>(name: N, ...[detail]: Detail<N>): void {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}

/** Registers an event handler. Returns a function that removes it. */
export function onEvent<N extends EventName>(name: N, handler: (detail: TerminalEvents[N]) => void): () => void {
  const listener = (event: Event) => handler((event as CustomEvent<TerminalEvents[N]>).detail);
  window.addEventListener(name, listener);
  return () => window.removeEventListener(name, listener);
}

/** Handles an event while the component is mounted. `handler` may be a new function at every render. */
export function useEvent<N extends EventName>(name: N, handler: (detail: TerminalEvents[N]) => void): void {
  const latest = useRef(handler);
  latest.current = handler;
  useEffect(() => onEvent(name, (detail) => latest.current(detail)), [name]);
}
