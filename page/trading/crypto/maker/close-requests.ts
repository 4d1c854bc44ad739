/** Asks whoever can to close a futures position of an exchange, or a part of it. */
export interface CloseRequest {
  exchange: string;
  symbol: string;
  holdSide: "long" | "short";
  /** When the position was opened, as the exchange stamps it; null takes whichever is open. */
  cTime: string | number | null;
  /** In coins; the whole position without it. */
  menge?: string;
  /** At the market price, whatever the settings say. */
  sofort?: boolean;
}

/** Answers true only when the close can start now: a request that is taken is asked of nobody else. */
export type CloseRequestHandler = (request: CloseRequest) => boolean;

const handlers: CloseRequestHandler[] = [];

/** Answers how to take it back. */
export function registerCloseRequestHandler(handler: CloseRequestHandler): () => void {
  handlers.push(handler);
  return () => {
    const index = handlers.lastIndexOf(handler);
    if (index >= 0) handlers.splice(index, 1);
  };
}

/** Whether one took it; the newest is asked first. */
export const dispatchCloseRequest = (request: CloseRequest): boolean =>
  [...handlers].reverse().some((handler) => handler(request) === true);
