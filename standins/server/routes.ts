import type { IncomingMessage, ServerResponse } from "node:http";
import type { Answer } from "../http";
import type { User } from "./users";

export interface Call {
  user: User;
  query: URLSearchParams;
  /** The JSON body; an empty record when it is none. */
  body: Record<string, unknown>;
  request: IncomingMessage;
  response: ServerResponse;
}

/** Undefined when the route answers by itself, as an event stream does. */
export type Route = (call: Call) => Answer | undefined;

/** "METHOD /path" to what answers it, for signed-in users. */
export type Routes = Record<string, Route>;

export const refuse = (status: number, error: string, more: Record<string, unknown> = {}): Answer => ({
  status,
  body: { error, ...more },
});

export const text = (value: unknown): string => (typeof value === "string" ? value.trim() : "");
