import { expect, test } from "vitest";
import { baueKeyStatus } from "./bridge-key-status";

test.each([
  [{ ok: false, reason: "server_error", status: 503, error: "secret" }, "server_error", 503, false],
  [{ ok: false, reason: "auth_required" }, "auth_required", null, true],
  [{ ok: false, reason: "not_authenticated" }, "auth_required", null, true],
  [{ ok: false, reason: "rpc_failed", error: "key abc refused" }, "key_push_failed", null, false],
  [undefined, "key_push_failed", null, false],
])("the status of a failure contains the reason, but no secrets: %j", (result, reason, status, handlungNoetig) => {
  expect(baueKeyStatus(result, "retry", 5)).toEqual({
    ok: false,
    reason,
    status,
    quelle: "retry",
    at: 5,
    handlungNoetig,
    wiederholung: !handlungNoetig,
  });
});

test("the status of a success contains no details", () => {
  expect(baueKeyStatus({ ok: true, reused: true, status: 200 }, "start", 5)).toEqual({
    ok: true,
    reason: null,
    status: null,
    quelle: "start",
    at: 5,
    handlungNoetig: false,
    wiederholung: false,
  });
});
