import { expect, test } from "vitest";
import { redactedStart, redactForReport } from "./redact-for-report";

const HEX = "0123456789abcdef".repeat(4);

test.each([
  ["Bearer abc.def-ghi_jkl= x", "Bearer [REDACTED-TOKEN] x"],
  ["Bearer short", "Bearer short"],
  ["key sk_abcdefghijklmnop1 end", "key [REDACTED-TOKEN] end"],
  [`k=${HEX}.`, "k=[REDACTED-HEX]."],
  ["0123456789abcdef0123456789abcde", "0123456789abcdef0123456789abcde"],
  [`${"Ab+/".repeat(11)}== tail`, "[REDACTED-B64] tail"],
  ["from max.muster+x@mail.example.org:", "from [REDACTED-EMAIL]"],
  ["id 0B1D6C1E-37C5-4F8B-9B0A-1234567890AB", "id [REDACTED-UUID]"],
  ["GET https://a.test/x/y?token=1#frag failed", "GET https://a.test/x/y failed"],
  ["at f (/api/alerts?id=7) in", "at f (/api/alerts) in"],
  ["", ""],
])("%s becomes %s", (text, clean) => {
  expect(redactForReport(text).replace(/:$/, "")).toBe(clean);
});

test("a long text of repeated characters is redacted quickly", () => {
  const started = performance.now();
  for (const sign of ["-", "a.", "a@", "/", "0", "Ab+/"]) redactForReport(sign.repeat(100_000));
  expect(performance.now() - started).toBeLessThan(1500);
});

test("a secret at the end of the shortened text is removed completely", () => {
  const report = redactedStart(`${"x ".repeat(990)}${HEX} more`, 2000);
  expect(report.endsWith("x [REDACTED-HEX]")).toBe(true);
  expect(redactedStart("plain words ".repeat(400), 2000)).toHaveLength(2000);
});
