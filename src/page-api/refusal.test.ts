import { expect, test } from "vitest";
import { refusalOf } from "./refusal";

const PAGE = "\n<!doctype html><title>Access denied</title>";

test.each([
  ["the server names its reason", { status: 403, data: { error: "read_only" } }, { status: 403, code: "read_only" }],
  ["it refuses with a good status", { status: 200, data: { ok: false } }, { status: 200, code: "" }],
  ["it refuses without a word", { status: 404, text: "" }, { status: 404, code: "" }],
  ["it ends a session in plain words", { status: 401, text: "Unauthorized" }, { status: 401, code: "" }],
  ["a hotel's sign-in", { status: 401, text: PAGE }, null],
  ["a company's firewall", { status: 403, text: PAGE }, null],
  ["a gateway", { status: 503, text: "upstream connect error" }, null],
  ["nobody", { status: 0, error: "timeout" }, null],
  ["the host, which has sent nothing", { error: "host not allowed" }, null],
  ["no refusal", { status: 200, data: { error: null } }, null],
  ["something that broke", new Error("odd"), null],
])("who has spoken: %s", (_, answer, refusal) => expect(refusalOf(answer)).toEqual(refusal));
