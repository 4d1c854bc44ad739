import { expect, test } from "vitest";
import { baueKeyStatus, begleiteKeyPush } from "./bridge-key-status";

test.each([
  [{ ok: false, reason: "server_error", status: 503, error: "secret" }, "server_error", 503, false],
  [{ ok: false, reason: "auth_required" }, "auth_required", null, true],
  [{ ok: false, reason: "not_authenticated" }, "auth_required", null, true],
  [{ ok: false, reason: "rpc_failed", error: "key abc refused" }, "key_push_failed", null, false],
  [undefined, "key_push_failed", null, false],
])("%j", (result, reason, status, handlungNoetig) => {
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

test("a success carries no trace of how it came about", () => {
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

test("reporting a push changes nothing for its caller", async () => {
  const reports: unknown[] = [];
  const melde = (...report: unknown[]) => {
    reports.push(report);
    throw new Error("no window");
  };
  expect(await begleiteKeyPush(Promise.resolve({ ok: true }), melde, "repush")).toEqual({ ok: true });
  const failed = begleiteKeyPush(Promise.reject(new Error("key abc")), melde, "repush");
  await expect(failed).rejects.toThrow("key abc");
  expect(reports).toEqual([
    [{ ok: true }, "repush"],
    [{ ok: false, reason: "threw" }, "repush"],
  ]);
});
