import { expect, test } from "vitest";
import { refusalOf } from "./refusal";

const PAGE = "\n<!doctype html><title>Access denied</title>";

test.each([
  ["the server names its reason", { status: 403, data: { error: "read_only" } }, { status: 403, code: "read_only" }],
  ["the server refuses with the status 200", { status: 200, data: { ok: false } }, { status: 200, code: "" }],
  ["the server refuses without a text", { status: 404, text: "" }, { status: 404, code: "" }],
  ["the server ends a session with a plain text", { status: 401, text: "Unauthorized" }, { status: 401, code: "" }],
  ["a hotel's sign-in page answers", { status: 401, text: PAGE }, null],
  ["a company's firewall answers", { status: 403, text: PAGE }, null],
  ["a gateway answers", { status: 503, text: "upstream connect error" }, null],
  ["a gateway limits the number of requests", { status: 429, text: PAGE }, { status: 429, code: "" }],
  ["nobody answers", { status: 0, error: "timeout" }, null],
  ["the main process hasn't sent the request", { error: "host not allowed" }, null],
  ["the server has accepted the request", { status: 200, data: { error: null } }, null],
  ["an unexpected error was thrown", new Error("odd"), null],
])("only the server can refuse a request, except for too many requests: %s", (_, answer, refusal) =>
  expect(refusalOf(answer)).toEqual(refusal),
);
