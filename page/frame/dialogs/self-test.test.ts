import { expect, test } from "vitest";
import { checkFromServer, type ServerSelfTestReport } from "./self-test";

test("an odd line of the server's report costs neither the others nor the dialog", () => {
  const good = { id: "a", name: "Bridge", status: "ok", detail: "5 ms" };
  const pruefungen = [null, good, { name: {}, status: 7, detail: null, hinweis: [] }];
  const { rows } = checkFromServer({ gesamt: "ok", pruefungen } as unknown as ServerSelfTestReport);
  expect(rows).toEqual([
    { ...good, hint: "" },
    { id: "1", name: "?", status: "uebersprungen", detail: "", hint: "" },
  ]);
});
