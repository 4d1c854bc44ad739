import { expect, test } from "vitest";
import { redact, redactText } from "./redact";

test("the values of secret names are masked, and all others are kept", () => {
  const record = {
    bridge_key: "k",
    server_url: "wss://x",
    csrfToken: 1,
    Authorization: {},
    kompass: "n",
    list: [{ apiKey: "a" }],
  };
  const masked = "***redacted***";
  expect(redact(record)).toEqual({
    bridge_key: masked,
    server_url: "wss://x",
    csrfToken: masked,
    Authorization: masked,
    kompass: masked,
    list: [{ apiKey: masked }],
  });
});

test("long strings, long lists and deep records are shortened", () => {
  expect(redact({ text: "x".repeat(2500) })).toEqual({ text: `${"x".repeat(2000)}…(+500)` });
  expect(redact(Array(80).fill(1))).toHaveLength(50);
  expect(redact({ a: { b: { c: { d: { e: { f: 1 } } } } } })).toEqual({ a: { b: { c: { d: { e: { f: "…" } } } } } });
});

test.each([
  ['{"bridge_key":"S3","n":1}', '{"bridge_key":"***redacted***","n":1}'],
  ['{"pass": "a\\"S3", "n":1}', '{"pass": "***redacted***", "n":1}'],
  ['{"token":73,"n":1}', '{"token":"***redacted***","n":1}'],
  ['cut in the middle {"apiKey":"S3', 'cut in the middle {"apiKey":"***redacted***"'],
  ["Traceback {'api_key': 'S3', 'n': 1}", "Traceback {'api_key': '***redacted***', 'n': 1}"],
  ['{"line":"{\\"secret\\":\\"S3\\",\\"n\\":1}"}', '{"line":"{\\"secret\\":\\"***redacted***\\",\\"n\\":1}"}'],
  ['{"tokens":["S3",["S3"]]}', '{"tokens":"***redacted***"'],
  ['{"symbol":"EURUSD","bid":1.1}', '{"symbol":"EURUSD","bid":1.1}'],
])("secrets in raw text are masked: %s", (raw, masked) => {
  expect(redactText(raw)).toBe(masked);
});

test("a long text with many secret words is masked at once", () => {
  const text = `"${"secret ".repeat(100_000)}`;
  expect(redactText(text)).toBe(text);
});
