import { expect, test } from "vitest";
import { canonicalJson } from "./canonical-json";
import { type ConfirmationPayload, encodeConfirmation } from "./confirmation";
import { validateWhaleIntent } from "./trade-intent";

test.each([
  [{ b: [3, 1], a: null }, '{"a":null,"b":[3,1]}'],
  [[-0, 100, 0.5, 1e21, 1e-6, 1e-7], "[0,100,0.5,1e+21,0.000001,1e-7]"],
  ['\u0001\n"\\/€\u007f', '"\\u0001\\n\\"\\\\/€\u007f"'],
  // Names are sorted by UTF-16 units, so the emoji comes before U+FB33.
  [{ "\ufb33": 1, "😀": 2 }, '{"😀":2,"\ufb33":1}'],
])("the standard JSON form of %j is %s", (value, text) => expect(canonicalJson(value)).toBe(text));

test.each([[Number.NaN], ["\ud800"], [{ "\udc00": 1 }], [{ a: undefined }], [1n]])(
  "a value without a JSON form causes an error: %o",
  (value) => expect(() => canonicalJson(value)).toThrow(),
);

const intent = {
  intent_id: "😀".repeat(128),
  verbindung_id: "v",
  symbol: "BTCUSDT",
  betrag_cents: 100_000,
  sl_bp: 50,
  tp_bp: 2000,
  modus: "live",
} as const;

test.each([
  {},
  { more: 1 },
  { intent_id: `${intent.intent_id}a` },
  { betrag_cents: 0 },
  { sl_bp: 49 },
  { sl_bp: 50.5 },
  { tp_bp: 2001 },
  { symbol: "SOLUSDT" },
  { modus: "LIVE" },
])("an intent is accepted only if all its fields are valid: %o", (change) => {
  const check = () => validateWhaleIntent({ ...intent, ...change });
  if (Object.keys(change).length === 0) expect(check()).toEqual(intent);
  else expect(check).toThrow(/^Ungueltige Intent-/);
});

test.each([
  ["nonce", "f".repeat(15)],
  ["ablauf_ts", "2026-01-01T00:00:00.000"],
  ["ablauf_ts", "2026-01-01T00:00:00.0000000000Z"],
  ["user_id", ""],
])("a confirmation is rejected if its %s is %j", (field, value) => {
  const payload = {
    aktionstyp: "confirmation",
    nonce: "f".repeat(32),
    user_id: "u",
    geraet_id: "g",
    ablauf_ts: "2026-01-01T00:00:00.000Z",
    ...intent,
  } satisfies ConfirmationPayload;
  expect(encodeConfirmation(payload).text).toMatch(/^{"ablauf_ts":.*"verbindung_id":"v"}$/);
  expect(() => encodeConfirmation({ ...payload, [field]: value })).toThrow(`ungueltiges Aktionsfeld: ${field}`);
});
