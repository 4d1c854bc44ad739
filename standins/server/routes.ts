import type { IncomingMessage, ServerResponse } from "node:http";
import type { Answer } from "../http";
import type { User } from "./users";

export interface Call {
  user: User;
  query: URLSearchParams;
  /** The JSON body of the request. An empty object if the body isn't a JSON object. */
  body: Record<string, unknown>;
  request: IncomingMessage;
  response: ServerResponse;
}

/** Handles a request. Returns undefined if the route has written its answer itself, as event streams do. */
export type Route = (call: Call) => Answer | undefined;

/** The handlers for signed-in users, by "METHOD /path". */
export type Routes = Record<string, Route>;

export const refuse = (status: number, error: string, more: Record<string, unknown> = {}): Answer => ({
  status,
  body: { error, ...more },
});

export const text = (value: unknown): string => (typeof value === "string" ? value.trim() : "");

/** Writes a time as ISO 8601, as many servers do: without milliseconds, and with an offset instead of "Z". */
export const isoTime = (ms: number): string => new Date(ms).toISOString().replace(/\.\d+Z$/, "+00:00");

/** The answer to a successful change, if the answer has no contents that the terminal needs. */
export const DONE: Answer = { status: 204 };

/** The answer to a request for a route that the server doesn't have. Like most web servers, it answers with a page. */
export const MISSING_ROUTE: Answer = {
  status: 404,
  headers: { "Content-Type": "text/html; charset=utf-8" },
  body: "<!doctype html><title>404: This page could not be found</title>",
};
