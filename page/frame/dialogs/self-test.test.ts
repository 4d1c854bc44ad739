import { expect, test } from "vitest";
import type { LocalSelfTestReport } from "../../../src/page-api/types";
import { checkFromHost, checkFromServer, type ServerSelfTestReport } from "./self-test";

test("an invalid line in the server's report doesn't affect the others", () => {
  const good = { id: "a", name: "Bridge", status: "ok", detail: "5 ms" };
  const pruefungen = [null, good, { name: {}, status: 7, detail: null, hinweis: [] }];
  const { rows } = checkFromServer({ gesamt: "ok", pruefungen } as unknown as ServerSelfTestReport);
  expect(rows).toEqual([
    { ...good, hint: "" },
    { id: "1", name: "?", status: "uebersprungen", detail: "", hint: "" },
  ]);
});

test.each([
  ["uebersprungen", "unknown", false],
  ["warn", "state=starting", false],
  ["warn", "no_answer", false],
  ["fail", "http=503", false],
  ["fail", "unreachable", true],
  ["fail", "drift=300s", true],
])("a hint is shown only if it can help: status %s, detail %s", (status, detail, isAdvised) => {
  const row = { id: "a", gruppe: "lokal", status, detail, nameKey: "n.uhr", nameSuffix: "", hinweisKey: "h.clock" };
  const report = { gesamt: "warn", pruefungen: [row] } as unknown as LocalSelfTestReport;
  expect(checkFromHost(report, String).rows[0]?.hint !== "").toBe(isAdvised);
});
