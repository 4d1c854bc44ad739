import { expect, test } from "vitest";
import { readCompass } from "./market-compass";

const words = { de: "Kurs", en: "Price" };
const row = { schluessel: "kurs", richtung: "auf", titel: words, wert: "+1 %", text: words };

test("an unreadable row is left out, and the other rows are kept", () => {
  const daten = { standIso: 7, zeilen: [row, { ...row, wert: null }, null], hinweise: [words, "x"] };
  expect(readCompass({ ok: true, daten })).toEqual({ compass: { standIso: null, zeilen: [row], hinweise: [words] } });
});

test.each([
  [{ ok: false, error: "symbol_unbekannt", hinweis: "x" }, "unknown"],
  [{ ok: false, hinweis: "Wartung" }, { text: "Wartung" }],
  [{ ok: true }, "failed"],
  [null, "failed"],
])("the answer %j contains no compass", (answer, refused) => expect(readCompass(answer)).toEqual({ refused }));
